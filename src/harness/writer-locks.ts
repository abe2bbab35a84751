import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from '../common/errors.ts';
import { isProcessAlive } from '../common/process.ts';

/** Id of the process that holds the lock. */
const LOCK_CONTENT = /^(\d+)\s*$/;
const MAX_LOCK_BYTES = 64;

/** Writing these small files takes milliseconds, and the user is waiting for the launch. */
const LOCK_TIMEOUT_MS = 1_000;
const LOCK_RETRY_MS = 25;

/**
 * Runs the operation while no other program writes the file. The harness uses the same locks.
 * Rejects without running the operation if another running process keeps the lock.
 */
export async function withFileLock<Result>(
  path: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const lock = `${path}.lock`;
  const deadline = performance.now() + LOCK_TIMEOUT_MS;
  while (!(await takeLock(lock))) {
    const writer = parseWriter(await readFile(lock, 'utf8').catch(() => ''));
    // Only one app runs, and it launches one harness at a time, so no other process removes the
    // lock now. A lock with this process's own id was left by a dead process that had the same id.
    const isStale = writer === process.pid || (writer !== undefined && !isProcessAlive(writer));
    if (isStale) await rm(lock, { force: true });
    else if (performance.now() > deadline) throw new Error(`another program holds ${lock}`);
    else await delay(LOCK_RETRY_MS);
  }
  try {
    return await operation();
  } finally {
    await rm(lock, { force: true });
  }
}

async function takeLock(lock: string): Promise<boolean> {
  try {
    await writeFile(lock, `${process.pid}\n`, { flag: 'wx' });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    // On a full disk, the file is created without the process id. Such a lock would never be
    // released.
    await rm(lock, { force: true }).catch(() => undefined);
    throw error;
  }
}

/**
 * Deletes the lock files of processes that no longer run, because the next harness would wait for
 * them. Returns the deleted paths. Skips files that cannot be read or deleted.
 */
export async function removeStaleWriterLocks(
  home: string,
  isAlive: (processId: number) => boolean = isProcessAlive,
): Promise<readonly string[]> {
  const removed: string[] = [];
  for (const folder of [home, join(home, 'profiles')]) {
    const names = await readdir(folder).catch(() => []);
    for (const path of names
      .filter((name) => name.endsWith('.lock'))
      .map((name) => join(folder, name))) {
      try {
        const writer = parseWriter(await readFile(path, 'utf8'));
        if (writer === undefined || writer === process.pid || isAlive(writer)) continue;
        await rm(path, { force: true });
        removed.push(path);
      } catch {
        // This is a folder, or access is denied.
      }
    }
  }
  return removed;
}

function parseWriter(content: string): number | undefined {
  const id = content.length <= MAX_LOCK_BYTES ? LOCK_CONTENT.exec(content)?.[1] : undefined;
  return id === undefined ? undefined : Number(id);
}
