import { once } from 'node:events';
import { chmod, lstat, mkdir, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import { unlessMissing } from '../../common/files.ts';
import { parseJson } from '../../common/records.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { type ChannelLocation, preparePrivateDirectory } from './channel-location.ts';
import { CHROME_TO_NATIVE_LIMIT, encodeFrame, FrameDecoder } from './frames.ts';
import {
  channelProof,
  createSecret,
  type HostHello,
  isValidProof,
  parseHostHello,
} from './handshake.ts';
import { type HostLink, linkFor } from './host-link.ts';

export interface LocalChannelOptions {
  readonly location: ChannelLocation;
  readonly uid: number | undefined;
  /**
   * Called for each host that has proved itself. It must subscribe before it returns, because
   * messages may have arrived with the proof.
   */
  readonly onHost: (link: HostLink) => void;
  readonly log: AgentBrowserLog;
}

export interface LocalChannel {
  readonly address: string;
  close(): Promise<void>;
}

const HANDSHAKE_MS = 5000;

/** Opens the socket or named pipe on which native messaging hosts reach the app. */
export async function startLocalChannel(options: LocalChannelOptions): Promise<LocalChannel> {
  const { location, uid, log } = options;
  const { address, socketDirectory, tokenFile } = location;
  const secret = createSecret();
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    authenticateHost(socket, secret, options);
  });

  async function close(): Promise<void> {
    for (const socket of sockets) socket.destroy();
    if (server.listening) await new Promise((closed) => server.close(closed));
    await rm(tokenFile, { force: true }).catch((error) =>
      log('could not remove the channel secret', errorClassOf(error)),
    );
  }

  if (socketDirectory !== undefined) {
    await preparePrivateDirectory(socketDirectory, uid);
    await removeStaleSocket(address);
  }
  await listen(server, address);
  server.on('error', (error) => log('channel error', errorClassOf(error)));
  try {
    if (socketDirectory !== undefined) await chmod(address, 0o600);
    await mkdir(dirname(tokenFile), { recursive: true, mode: 0o700 });
    await rm(tokenFile, { force: true });
    const token = `${JSON.stringify({ version: 1, address, secret })}\n`;
    await writeFile(tokenFile, token, { mode: 0o600, flag: 'wx' });
  } catch (error) {
    await close();
    throw error;
  }
  return Object.freeze<LocalChannel>({ address, close });
}

async function removeStaleSocket(address: string): Promise<void> {
  const found = await unlessMissing(lstat(address));
  if (!found) return;
  if (!found.isSocket()) {
    throw new Error('chrome bridge: something other than a socket sits at the socket path');
  }
  await rm(address);
}

async function listen(server: Server, address: string): Promise<void> {
  server.listen(address);
  await once(server, 'listening');
}

/** Passes the connection on when the host has proved that it knows the secret. */
function authenticateHost(
  socket: Socket,
  secret: string,
  { onHost, log }: LocalChannelOptions,
): void {
  const decoder = new FrameDecoder(CHROME_TO_NATIVE_LIMIT);
  const challenge = createSecret();
  let hello: HostHello | undefined;
  /** Defined when the host has proved itself. */
  let deliver: ((value: unknown) => void) | undefined;

  function refuse(why: string, errorClass?: string): void {
    log(why, errorClass);
    socket.destroy();
  }

  function take(body: Buffer): void {
    const message = parseJson(body.toString());
    if (deliver) {
      if (message) deliver(message.value);
      else log('host sent a frame that is not JSON');
    } else if (!hello) {
      hello = parseHostHello(message?.value);
      if (hello) {
        const proof = channelProof(secret, 'desk', hello.challenge);
        socket.write(encodeFrame({ type: 'desk-proof', proof, challenge }));
      } else {
        refuse('rejected a host without a valid hello');
      }
    } else if (isValidProof(message?.value, secret, 'host', challenge)) {
      clearTimeout(timer);
      const host = linkFor(socket, hello.callerOrigin, log);
      deliver = host.deliver;
      onHost(host.link);
    } else {
      refuse('rejected a host without the channel secret');
    }
  }

  const timer = setTimeout(() => refuse('host did not say hello in time'), HANDSHAKE_MS);
  socket.on('close', () => clearTimeout(timer));
  socket.on('error', (error) => log('host connection error', errorClassOf(error)));
  socket.on('data', (piece: Buffer) => {
    try {
      for (const body of decoder.push(piece)) {
        if (socket.destroyed) return;
        take(body);
      }
    } catch (error) {
      refuse('host sent an oversized frame', errorClassOf(error));
    }
  });
}
