import { randomUUID } from 'node:crypto';
import { lstat, readdir, realpath, rename, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '../common/errors.ts';
import { unlessMissing } from '../common/files.ts';

/** Backups and half-done imports of the home lie beside it, and hold the same conversations. */
const COPIES = /^\.(pre-.*|import-tmp|import-discarded-.*)$/;
/** What is being deleted. */
const DOOMED = /^\.erased-/;

/** Deletes the harness home and every copy of it; one that cannot be deleted spares no other. */
export async function eraseHarnessData(harnessHome: string): Promise<void> {
  const found = await besideHome(harnessHome, (suffix) => suffix === '' || COPIES.test(suffix));
  await Promise.all(found.map((path) => setAside(path, `${harnessHome}.erased-${randomUUID()}`)));
  // What could not be set aside goes where it is.
  await all([finishErasing(harnessHome), ...found.map(eraseHome)]);
}

/** Deletes what is left when the app has ended in the middle of it. */
export async function finishErasing(harnessHome: string): Promise<void> {
  const left = await besideHome(harnessHome, (suffix) => DOOMED.test(suffix));
  await all(left.map(eraseHome));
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

/** A person may have moved the home to another disk, and left a link in its place. */
async function eraseHome(path: string): Promise<void> {
  if ((await unlessMissing(lstat(path)))?.isSymbolicLink()) await eraseTarget(path);
  await remove(path);
}

async function eraseTarget(link: string): Promise<void> {
  try {
    const target = await realpath(link);
    await all((await readdir(target)).map((entry) => remove(join(target, entry))));
    // The root of a disk stays, empty.
    await rmdir(target).catch(() => undefined);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** Of a link the link alone: what is linked from within the home does not belong to it. */
function remove(path: string): Promise<void> {
  // Windows keeps files locked for a moment after the harness has gone.
  return rm(path, { recursive: true, force: true, maxRetries: 9 });
}

async function all(deletions: readonly Promise<void>[]): Promise<void> {
  const outcomes = await Promise.allSettled(deletions);
  const failure = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failure) throw failure.reason;
}
