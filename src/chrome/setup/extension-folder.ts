import { readFileSync } from 'node:fs';
import { lstat, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { writeFileDurably } from '../../common/atomic-files.ts';
import { unlessMissing } from '../../common/files.ts';
import { isText, parseJsonObject, serialize } from '../../common/records.ts';

/** The file in the extension's folder that tells it to which app it belongs. */
export interface ExtensionDeskConfig {
  readonly hostName: string;
  readonly environment: string;
}

const CHROME_EXTENSION_CONFIG_FILE = 'desk-config.json';

/** Returns the version of the extension in the folder, or an empty text if it has none. */
export function readExtensionVersion(folder: string): string {
  try {
    const manifest = parseJsonObject(readFileSync(join(folder, 'manifest.json'), 'utf8'));
    return isText(manifest?.version) ? manifest.version : '';
  } catch {
    return '';
  }
}

/**
 * Updates the folder that the user loads in Chrome with the files that ship with the app. Returns
 * the paths that it has written and removed.
 */
export async function syncChromeExtension(options: {
  readonly source: string;
  readonly target: string;
  readonly config: ExtensionDeskConfig;
}): Promise<{ readonly written: readonly string[]; readonly removed: readonly string[] }> {
  const { source, target, config } = options;
  const found = await unlessMissing(lstat(target));
  if (found && !found.isDirectory()) {
    throw new Error('chrome extension: the target is not a plain directory');
  }
  await mkdir(target, { recursive: true });
  const shipped = (await listFiles(source)).filter((path) => path !== CHROME_EXTENSION_CONFIG_FILE);
  const written: string[] = [];
  const write = async (path: string, bytes: Buffer) => {
    if (await writeIfDifferent(join(target, path), bytes)) written.push(path);
  };

  for (const path of shipped) await write(path, await readFile(join(source, path)));
  const kept = new Set([...shipped, CHROME_EXTENSION_CONFIG_FILE]);
  const removed = (await listFiles(target)).filter((path) => !kept.has(path));
  for (const path of removed) await rm(join(target, path), { force: true });
  const { hostName, environment } = config;
  await write(CHROME_EXTENSION_CONFIG_FILE, Buffer.from(serialize({ hostName, environment })));
  return { written, removed };
}

/** Returns relative paths with "/" as separator. Leaves out symbolic links. */
async function listFiles(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
    .sort();
}

async function writeIfDifferent(path: string, bytes: Buffer): Promise<boolean> {
  const found = await unlessMissing(lstat(path));
  if (found?.isFile() && (await readFile(path)).equals(bytes)) return false;
  await mkdir(dirname(path), { recursive: true });
  // Chrome may load the folder at any moment, so each file is replaced atomically.
  await writeFileDurably(path, bytes, 0o644);
  return true;
}
