import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeTextAtomic } from '../../../common/atomic-files.ts';
import { readForChange } from '../../../common/files.ts';
import { profilePackagesPath, webProfilePath } from '../paths.ts';
import { configuredStoreDir, pinStoreDir, updateProfileNpmrc } from './npmrc.ts';

const npmrcPath = (ravkHome: string) => join(webProfilePath(ravkHome), '.npmrc');

/** Answers whether the settings of the profile's package installer were out of date. */
export async function migrateProfileNpmrc(ravkHome: string): Promise<boolean> {
  const path = npmrcPath(ravkHome);
  const text = (await readForChange(path)) ?? '';
  const updated = updateProfileNpmrc(text);
  if (updated === text) return false;
  await mkdir(webProfilePath(ravkHome), { recursive: true });
  writeTextAtomic(path, updated);
  return true;
}

/**
 * Names the store from which the packages were linked: the installer refuses to work in a profile
 * whose packages come from another one. Answers it when it was not named yet.
 */
export async function ensureStoreDirPinned(ravkHome: string): Promise<string | undefined> {
  const recorded = await recordedStoreDir(ravkHome);
  if (recorded === undefined) return undefined;
  try {
    const path = npmrcPath(ravkHome);
    const store = storeDirSetting(recorded);
    const pinned = pinStoreDir((await readForChange(path)) ?? '', store);
    if (pinned === undefined) return undefined;
    writeTextAtomic(path, pinned);
    return store;
  } catch {
    // The inspection that follows names the mismatch.
    return undefined;
  }
}

/** What would keep the installer from working here. */
export async function inspectStoreConsistency(ravkHome: string): Promise<string | undefined> {
  const recorded = await recordedStoreDir(ravkHome);
  if (recorded === undefined) return undefined;
  const configured = configuredStoreDir(
    await readFile(npmrcPath(ravkHome), 'utf8').catch(() => ''),
  );
  if (configured === storeDirSetting(recorded)) return undefined;
  const settings =
    configured === undefined ? 'which no .npmrc pins' : `but .npmrc pins ${configured}`;
  return `node_modules was linked from ${recorded}, ${settings} — pnpm will refuse to run here`;
}

/** Where the installer says that it took the packages from. */
async function recordedStoreDir(ravkHome: string): Promise<string | undefined> {
  const record = join(profilePackagesPath(ravkHome), '.modules.yaml');
  const text = await readFile(record, 'utf8').catch(() => '');
  const setting = /^\s*"?storeDir"?\s*:/;
  const value = text
    .split('\n')
    .find((line) => setting.test(line))
    ?.replace(setting, '')
    .trim();
  if (value === undefined) return undefined;
  const quoted = /^"([^"]*)"/.exec(value)?.[1];
  const bare = /^[^",][^,]*(?=,?$)/.exec(value)?.[0];
  return (quoted ?? bare)?.trim() || undefined;
}

/** The installer itself adds the folder of its store's version. */
function storeDirSetting(recorded: string): string {
  return recorded.replace(/[/\\]v\d+$/, '');
}
