import { mkdir, readdir, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { removeTree, removeTreeIfPossible } from '../common/files.ts';
import { isSemver } from '../common/version.ts';

const PENDING = 'pending';
const VERSIONS = 'versions';

/**
 * The directory into which a version is downloaded. Each has its own, so that one that is ready
 * outlives the download of the next.
 */
export function selectWindowsUpdateCache(root: string, version: string): Promise<string> {
  return versionDirectory(root, version);
}

/** The same; there the downloads of all but the kept versions are deleted. */
export async function selectMacUpdateCache(
  root: string,
  version: string,
  kept: readonly string[],
): Promise<string> {
  const directory = await versionDirectory(root, version);
  const versions = join(root, VERSIONS);
  const old = (await readdir(versions)).filter((name) => name !== version && !kept.includes(name));
  const left = [join(root, PENDING), ...old.map((name) => join(versions, name))];
  await Promise.all(left.map(removeTreeIfPossible));
  return directory;
}

/** Deletes what was downloaded of a version that is no longer offered. */
export async function clearPendingUpdateFiles(root: string, version: string): Promise<void> {
  await removeTree(await versionDirectory(root, version));
}

/** Throws where a link leads out of the cache: whoever set it would choose what is written, or deleted. */
async function versionDirectory(root: string, version: string): Promise<string> {
  if (!isSemver(version)) throw new Error('Invalid update cache version');
  await mkdir(root, { recursive: true });
  const owner = await realpath(root);
  let path = root;
  for (const name of [VERSIONS, version, PENDING]) {
    path = join(path, name);
    await mkdir(path, { recursive: true });
    if (relative(owner, await realpath(path)) !== relative(root, path)) {
      throw new Error(
        name === VERSIONS
          ? 'Update cache directory escapes its owner'
          : 'Update version cache escapes its owner',
      );
    }
  }
  return path;
}
