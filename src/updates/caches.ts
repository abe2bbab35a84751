import { mkdir, readdir, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { removeTree, removeTreeIfPossible } from '../common/files.ts';
import { isSemver } from '../common/version.ts';

const PENDING = 'pending';
const VERSIONS = 'versions';

/**
 * Returns the folder for the download of a version. Each version has its own, so that a finished
 * download survives the next one.
 */
export function selectWindowsUpdateCache(root: string, version: string): Promise<string> {
  return versionDirectory(root, version);
}

/**
 * Returns the folder for the download of a version, and deletes all other versions except those in
 * `kept`.
 */
export async function selectMacUpdateCache(
  root: string,
  version: string,
  kept: readonly string[],
): Promise<string> {
  const directory = await versionDirectory(root, version);
  const versions = join(root, VERSIONS);
  const old = (await readdir(versions)).filter((name) => name !== version && !kept.includes(name));
  const outdated = [join(root, PENDING), ...old.map((name) => join(versions, name))];
  await Promise.all(outdated.map(removeTreeIfPossible));
  return directory;
}

/** Deletes the download of a version that is no longer offered. */
export async function clearPendingUpdateFiles(root: string, version: string): Promise<void> {
  await removeTree(await versionDirectory(root, version));
}

/**
 * Creates and returns a version's folder. Throws if a link leads out of the cache, because others
 * could then decide which files the app writes and deletes.
 */
async function versionDirectory(root: string, version: string): Promise<string> {
  if (!isSemver(version)) throw new Error('Invalid update cache version');
  await mkdir(root, { recursive: true });
  const realRoot = await realpath(root);
  let path = root;
  for (const name of [VERSIONS, version, PENDING]) {
    path = join(path, name);
    await mkdir(path, { recursive: true });
    if (relative(realRoot, await realpath(path)) !== relative(root, path)) {
      throw new Error(
        name === VERSIONS
          ? 'Update cache directory escapes its owner'
          : 'Update version cache escapes its owner',
      );
    }
  }
  return path;
}
