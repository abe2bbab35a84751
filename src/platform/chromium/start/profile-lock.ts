import { readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';

/**
 * Removes the browser's lock from the profile unless it names a process of this computer. A killed
 * browser leaves its lock behind. The next one ignores a stale lock of this computer, but respects
 * one of another computer, and computers get new names. A lock that is no link was copied with the
 * data folder, and no browser would start with it. No running browser loses its lock to this: the
 * app keeps other instances off the profile by a lock of its own, and browsers find each other
 * through a socket first.
 */
export function removeForeignLock(profileDirectory: string): void {
  if (readLock(profileDirectory)?.computer === hostname()) return;
  rmSync(lockPath(profileDirectory), { force: true, recursive: true });
}

/** Returns the process that the browser's lock names, running or not. Windows has no such lock. */
export function lockingProcess(profileDirectory: string): number | undefined {
  const lock = readLock(profileDirectory);
  return lock?.computer === hostname() ? lock.processId : undefined;
}

/** The lock is a link to "computer-process". */
function readLock(profileDirectory: string) {
  try {
    const [, computer = '', id] =
      /^(.*)-(\d+)$/.exec(readlinkSync(lockPath(profileDirectory))) ?? [];
    return { computer, processId: Number(id) };
  } catch {
    return undefined;
  }
}

function lockPath(profileDirectory: string): string {
  return join(profileDirectory, 'SingletonLock');
}
