import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeTextAtomic } from '../../../common/atomic-files.ts';
import { readForChange } from '../../../common/files.ts';
import { profilePackagesPath, webProfilePath } from '../paths.ts';
import { configuredStoreDir, pinStoreDir, updateProfileNpmrc } from './npmrc.ts';

const npmrcPath = (ravkHome: string) => join(webProfilePath(ravkHome), '.npmrc');

/** Updates the settings of the profile's package installer. Returns whether they were outdated. */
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
 * Adds the store of the installed packages to the profile's settings, because the package installer
 * refuses to work with another one. Returns the store, or undefined if nothing had to change.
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
    // `inspectStoreConsistency` reports the mismatch.
    return undefined;
  }
}

/** Returns a description of what would keep the package installer from working here. */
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

/** Returns the store from which the package installer took the packages. */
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

/** Removes the folder for the store's version, which the package installer adds itself. */
function storeDirSetting(recorded: string): string {
  return recorded.replace(/[/\\]v\d+$/, '');
}
