import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from '../common/errors.ts';
import { isProcessAlive } from '../common/process.ts';

/** Its writer's process id. */
const LOCK_CONTENT = /^(\d+)\s*$/;
const MAX_LOCK_BYTES = 64;

/** A writer of small files needs milliseconds, and a person waits for the launch. */
const LOCK_PATIENCE_MS = 1_000;
const LOCK_RETRY_MS = 25;

/**
 * Runs the operation while nobody else writes that file; the harness keeps to the same locks.
 * Rejects without having run it when a writer that still runs does not give way.
 */
export async function withFileLock<Result>(
  path: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const lock = `${path}.lock`;
  const giveUpAt = performance.now() + LOCK_PATIENCE_MS;
  while (!(await takeLock(lock))) {
    const writer = parseWriter(await readFile(lock, 'utf8').catch(() => ''));
    // The app runs once, and launches one after the other: nobody else takes over at the same time,
    // and a lock of its own is that of a dead process whose id it has got.
    const dead = writer === process.pid || (writer !== undefined && !isProcessAlive(writer));
    if (dead) await rm(lock, { force: true });
    else if (performance.now() > giveUpAt) throw new Error(`another program holds ${lock}`);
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
    // A full disk has taken the file but not the number, and a lock without one holds for ever.
    await rm(lock, { force: true }).catch(() => undefined);
    throw error;
  }
}

/**
 * Deletes the lock files of writers that no longer run: a crash leaves them behind, and the next
 * harness would wait for them. Answers what it deleted; whatever it cannot read or delete stays.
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
        // A folder of such a name, or no rights: not ours to judge.
      }
    }
  }
  return removed;
}

function parseWriter(content: string): number | undefined {
  const id = content.length <= MAX_LOCK_BYTES ? LOCK_CONTENT.exec(content)?.[1] : undefined;
  return id === undefined ? undefined : Number(id);
}
