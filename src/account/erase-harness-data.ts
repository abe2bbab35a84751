import { lstat, readdir, realpath, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '../common/errors.ts';

/** Backups and half-done imports of the home lie beside it, and hold the same conversations. */
const COPIES = /^\.(pre-.*|import-tmp|import-discarded-.*)$/;

/** Deletes the harness home and every copy of it; one that cannot be deleted spares no other. */
export async function eraseHarnessData(harnessHome: string): Promise<void> {
  const folder = dirname(harnessHome);
  const name = basename(harnessHome);
  const doomed = (await readdir(folder)).filter(
    (entry) => entry === name || (entry.startsWith(name) && COPIES.test(entry.slice(name.length))),
  );
  await all(doomed.map((entry) => eraseHome(join(folder, entry))));
}

/** A person may have moved the home to another disk, and left a link in its place. */
async function eraseHome(path: string): Promise<void> {
  if ((await lstat(path)).isSymbolicLink()) await eraseTarget(path);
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
