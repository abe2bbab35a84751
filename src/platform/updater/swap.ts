import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject, writeJsonAtomic } from '../../common/atomic-files.ts';
import { isProcessAlive } from '../../common/process.ts';
import { isFiniteNumber, isText } from '../../common/records.ts';
import { compareSemver } from '../../common/version.ts';

/** Far more than it takes. Another program may have the number of one that has ended. */
const LONGEST_SWAP_MS = 120_000;

const notePath = (cacheDirectory: string) => join(cacheDirectory, 'swap.json');

/** For starts that come meanwhile: the process replaces the app by this version. */
export function noteSwap(cacheDirectory: string, processId: number, version: string): void {
  try {
    writeJsonAtomic(notePath(cacheDirectory), { processId, version, since: Date.now() });
  } catch {
    // The swap goes on, and needs no note.
  }
}

/** The app stays as it is, or is to be started all the same. */
export function forgetSwap(cacheDirectory: string): void {
  rmSync(notePath(cacheDirectory), { force: true });
}

/** Whether the app's files, which hold the running version, are about to be replaced. */
export function isBeingReplaced(cacheDirectory: string, runningVersion: string): boolean {
  const { processId, version, since } = readJsonObject(notePath(cacheDirectory)) ?? {};
  if (!isFiniteNumber(processId) || !isText(version) || !isFiniteNumber(since)) return false;
  const elapsed = Date.now() - since;
  return (
    elapsed >= 0 &&
    elapsed < LONGEST_SWAP_MS &&
    compareSemver(runningVersion, version) < 0 &&
    isProcessAlive(processId)
  );
}
