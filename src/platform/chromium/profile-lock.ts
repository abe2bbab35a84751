import { readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';

/**
 * A browser that is killed leaves its mark on the profile, with the computer's name and its own
 * number. The next one takes a dead mark of this computer for what it is, but one of another name for
 * a browser elsewhere, and computers change their names. The app keeps others off the profile by a
 * lock of its own, so such a mark may go. Where its browser still runs, the next one finds that out
 * before it looks for a mark: the two talk through a socket.
 */
export function removeForeignLock(profileDirectory: string): void {
  const lock = join(profileDirectory, 'SingletonLock');
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // There is none.
  }
}
