import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject, writeJsonAtomic } from '../../common/atomic-files.ts';
import { isProcessAlive } from '../../common/process.ts';
import { isFiniteNumber, isText } from '../../common/records.ts';
import { compareSemver } from '../../common/version.ts';

/**
 * Records older than this are ignored, because another process may have the recorded ID by now. A
 * swap takes much less time.
 */
const SWAP_TIMEOUT_MS = 120_000;

const recordPath = (cacheDirectory: string) => join(cacheDirectory, 'swap.json');

/** Records that a process is replacing the app with this version, so that new instances wait. */
export function recordSwap(cacheDirectory: string, processId: number, version: string): void {
  try {
    writeJsonAtomic(recordPath(cacheDirectory), { processId, version, since: Date.now() });
  } catch {
    // The swap also works without the record.
  }
}

/** Deletes the record. Call when the app stays as it is, or must be able to start anyway. */
export function deleteSwapRecord(cacheDirectory: string): void {
  rmSync(recordPath(cacheDirectory), { force: true });
}

/** Returns whether a process is about to replace the files of the running version. */
export function isBeingReplaced(cacheDirectory: string, runningVersion: string): boolean {
  const { processId, version, since } = readJsonObject(recordPath(cacheDirectory)) ?? {};
  if (!isFiniteNumber(processId) || !isText(version) || !isFiniteNumber(since)) return false;
  const elapsed = Date.now() - since;
  return (
    elapsed >= 0 &&
    elapsed < SWAP_TIMEOUT_MS &&
    compareSemver(runningVersion, version) < 0 &&
    isProcessAlive(processId)
  );
}
