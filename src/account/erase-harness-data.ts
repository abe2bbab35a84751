import { randomUUID } from 'node:crypto';
import { lstat, readdir, realpath, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { CLOUD_SPACE_LOCAL_FOLDER, MY_FILES_COPY_PREFIX } from '../common/agent-copies.ts';
import { removeMovedTree, removeTree, unlessMissing } from '../common/files.ts';
import { settleAll } from '../common/wait.ts';

/** Backups and half-done imports of the home lie beside it, and hold the same conversations. */
const COPIES = /^\.(pre-.*|import-tmp|import-discarded-.*|damaged-.*)$/;
/** On a disk of the person's own, where only what has exactly such a name is ours. */
const MOVED_COPIES = /^\.(pre-\d+\.\d+\.\d+(\.partial)?|import-tmp|import-discarded-\d+)$/;
const MY_FILES_COPY = new RegExp(`^${MY_FILES_COPY_PREFIX}\\w{6}$`);
/** What is being deleted. */
const DOOMED = /^\.erased-/;

/** Deletes the harness home and every copy of it; one that cannot be deleted spares no other. */
export async function eraseHarnessData(harnessHome: string): Promise<void> {
  const found = await besideHome(harnessHome, (suffix) => suffix === '' || COPIES.test(suffix));
  await Promise.all(found.map((path) => setAside(path, `${harnessHome}.erased-${randomUUID()}`)));
  // What could not be set aside goes where it is.
  await settleAll([resumeErasing(harnessHome), ...found.map(eraseHome)]);
}

/**
 * Deletes the copies of cloud files in the folder that the harness works in: the next person's agent
 * would find them there. What else lies there is somebody's own work, and stays.
 */
export async function eraseCloudFileCopies(launchRoot: string): Promise<void> {
  const names = (await unlessMissing(readdir(launchRoot))) ?? [];
  const copies = names.filter(
    (name) => name === CLOUD_SPACE_LOCAL_FOLDER || MY_FILES_COPY.test(name),
  );
  await settleAll(copies.map((name) => removeTree(join(launchRoot, name))));
}

/** Deletes what is left when the app has ended in the middle of it. */
export async function resumeErasing(harnessHome: string): Promise<void> {
  const left = await besideHome(harnessHome, (suffix) => DOOMED.test(suffix));
  await settleAll(left.map(eraseHome));
}

async function besideHome(
  harnessHome: string,
  wanted: (suffix: string) => boolean,
): Promise<readonly string[]> {
  const folder = dirname(harnessHome);
  const name = basename(harnessHome);
  return (await readdir(folder))
    .filter((entry) => entry.startsWith(name) && wanted(entry.slice(name.length)))
    .map((entry) => join(folder, entry));
}

/** Nothing may take half a home for one. */
async function setAside(path: string, aside: string): Promise<void> {
  await rename(path, aside).catch(() => undefined);
}

/** A person may have moved the home to another disk, where its copies lie beside it. */
async function eraseHome(path: string): Promise<void> {
  const isLink = (await unlessMissing(lstat(path)))?.isSymbolicLink();
  const target = isLink && (await unlessMissing(realpath(path)));
  const copies = target ? await besideHome(target, (suffix) => MOVED_COPIES.test(suffix)) : [];
  await settleAll([...copies, path].map(removeMovedTree));
}
