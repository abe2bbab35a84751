import { randomBytes } from 'node:crypto';
import { chmod, lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Of } from '../../common/sha256.ts';

/** Location at which the native messaging host finds the app. */
export interface ChannelLocation {
  /** The path of a socket, or of a named pipe on Windows. */
  readonly address: string;
  /** The folder of the socket. Undefined on Windows. */
  readonly socketDirectory?: string;
  /** The file with the address, and with the secret of this run. */
  readonly tokenFile: string;
}

/** Operating systems limit the path of a socket to about this length. */
const MAX_SOCKET_PATH_LENGTH = 100;

export function channelLocation(options: {
  readonly platform: NodeJS.Platform;
  readonly directory: string;
  readonly userName: string;
  readonly uid: number | undefined;
}): ChannelLocation {
  const { platform, directory, userName, uid } = options;
  const tokenFile = join(directory, 'channel-token');
  const hash = sha256Of(directory).slice(0, 12);
  if (platform === 'win32') {
    const user = userName.replace(/[^\w.-]/g, '_').slice(0, 64) || 'user';
    const nonce = randomBytes(12).toString('hex');
    return { address: `\\\\.\\pipe\\orvane-ai-chrome-${user}-${hash}-${nonce}`, tokenFile };
  }
  const own = join(directory, 'channel');
  const address = join(own, 'host.sock');
  if (Buffer.byteLength(address) <= MAX_SOCKET_PATH_LENGTH) {
    return { address, socketDirectory: own, tokenFile };
  }
  const shared = `/tmp/orvane-ai-chrome-${uid ?? 'user'}`;
  return { address: join(shared, `${hash}.sock`), socketDirectory: shared, tokenFile };
}

/** Creates a folder that only this user can access. Rejects if another user owns the folder. */
export async function preparePrivateDirectory(
  directory: string,
  uid: number | undefined,
): Promise<void> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const found = await lstat(directory);
  if (!found.isDirectory()) {
    throw new Error('chrome bridge: socket directory is not a plain directory');
  }
  if (uid !== undefined && found.uid !== uid) {
    throw new Error('chrome bridge: socket directory belongs to another user');
  }
  await chmod(directory, 0o700);
  if ((await lstat(directory)).mode & 0o077) {
    throw new Error('chrome bridge: socket directory could not be made private');
  }
}
