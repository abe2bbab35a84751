import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isProcessAlive } from './programs.ts';

/** Its writer's process id. */
const LOCK_CONTENT = /^(\d+)\s*$/;
const MAX_LOCK_BYTES = 64;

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
