import { readlink, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';

/**
 * A browser that is killed leaves its mark on the profile, with the computer's name and its own
 * number. The next one takes a dead mark of this computer for what it is, but one of another name for
 * a browser elsewhere, and computers change their names. The app keeps others off the profile by a
 * lock of its own, so such a mark may go, unless its browser still runs: it outlives a crashed app for
 * a moment.
 */
export async function removeForeignLock(profileDirectory: string): Promise<void> {
  const lock = join(profileDirectory, 'SingletonLock');
  const holder = await readlink(lock).catch(() => undefined);
  if (holder === undefined || holder.startsWith(`${hostname()}-`)) return;
  if (await answers(join(profileDirectory, 'SingletonSocket'))) return;
  await rm(lock, { force: true });
}

/** Every browser listens there as long as it runs, for later starts on its profile. */
function answers(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.destroy();
      resolve(true);
    });
    socket.once('error', () => resolve(false));
  });
}
