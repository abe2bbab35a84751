import { randomUUID } from 'node:crypto';
import { lstat, readdir, realpath, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { CLOUD_SPACE_LOCAL_FOLDER, MY_FILES_COPY_PREFIX } from '../common/agent-copies.ts';
import { removeMovedTree, removeTree, unlessMissing } from '../common/files.ts';
import { settleAll } from '../common/wait.ts';

/**
 * Suffixes of backups, unfinished imports and damaged homes next to the home. They contain the same
 * conversations.
 */
const COPY_SUFFIX = /^\.(pre-.*|import-tmp|import-discarded-.*|damaged-.*)$/;
/**
 * If the user has moved the home to another disk, other files there belong to them. So only exact
 * names are deleted.
 */
const MOVED_COPY_SUFFIX = /^\.(pre-\d+\.\d+\.\d+(\.partial)?|import-tmp|import-discarded-\d+)$/;
const MY_FILES_COPY = new RegExp(`^${MY_FILES_COPY_PREFIX}\\w{6}$`);
/** Suffix of homes that are being deleted. */
const ERASED_SUFFIX = /^\.erased-/;

/** Deletes the harness home and all its copies. If one cannot be deleted, the others still are. */
export async function eraseHarnessData(harnessHome: string): Promise<void> {
  const found = await listBesideHome(
    harnessHome,
    (suffix) => suffix === '' || COPY_SUFFIX.test(suffix),
  );
  await Promise.all(
    found.map((path) => renameIfPossible(path, `${harnessHome}.erased-${randomUUID()}`)),
  );
  // A home that could not be renamed is deleted where it is.
  await settleAll([resumeErasing(harnessHome), ...found.map(eraseHome)]);
}

/**
 * Deletes copies of cloud files from the harness's working folder, where the next user's agent
 * would find them. All other files there stay, because they may be a user's work.
 */
export async function eraseCloudFileCopies(launchRoot: string): Promise<void> {
  const names = (await unlessMissing(readdir(launchRoot))) ?? [];
  const copies = names.filter(
    (name) => name === CLOUD_SPACE_LOCAL_FOLDER || MY_FILES_COPY.test(name),
  );
  await settleAll(copies.map((name) => removeTree(join(launchRoot, name))));
}

/** Deletes what remains if the app was ended during `eraseHarnessData`. */
export async function resumeErasing(harnessHome: string): Promise<void> {
  const remaining = await listBesideHome(harnessHome, (suffix) => ERASED_SUFFIX.test(suffix));
  await settleAll(remaining.map(eraseHome));
}

async function listBesideHome(
  harnessHome: string,
  matches: (suffix: string) => boolean,
): Promise<readonly string[]> {
  const folder = dirname(harnessHome);
  const name = basename(harnessHome);
  return (await readdir(folder))
    .filter((entry) => entry.startsWith(name) && matches(entry.slice(name.length)))
    .map((entry) => join(folder, entry));
}

/** Renames a home before it is deleted, so that no harness starts with an incomplete one. */
async function renameIfPossible(path: string, newPath: string): Promise<void> {
  await rename(path, newPath).catch(() => undefined);
}

/** Deletes a home. If the user has moved it to another disk, also deletes its copies there. */
async function eraseHome(path: string): Promise<void> {
  const isLink = (await unlessMissing(lstat(path)))?.isSymbolicLink();
  const target = isLink && (await unlessMissing(realpath(path)));
  const copies = target
    ? await listBesideHome(target, (suffix) => MOVED_COPY_SUFFIX.test(suffix))
    : [];
  await settleAll([...copies, path].map(removeMovedTree));
}
