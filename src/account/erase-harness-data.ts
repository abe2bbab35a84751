import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** Backups and half-done imports of the home lie beside it, and hold the same conversations. */
const COPIES = /^\.(pre-.*|import-tmp|import-discarded-.*)$/;

/** Deletes the harness home and every copy of it; one that cannot be deleted spares no other. */
export async function eraseHarnessData(harnessHome: string): Promise<void> {
  const folder = dirname(harnessHome);
  const name = basename(harnessHome);
  const doomed = (await readdir(folder)).filter(
    (entry) => entry === name || (entry.startsWith(name) && COPIES.test(entry.slice(name.length))),
  );
  const deletions = await Promise.allSettled(
    // Windows keeps files locked for a moment after the harness has gone.
    doomed.map((entry) => rm(join(folder, entry), { recursive: true, force: true, maxRetries: 9 })),
  );
  const failure = deletions.find((deletion) => deletion.status === 'rejected');
  if (failure) throw failure.reason;
}
