// Measures requests from the app to the user's Chrome, against a program that only forwards bytes.
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { createChromeBridge } from '../src/chrome/link/bridge.ts';
import { channelLocation } from '../src/chrome/link/channel-location.ts';
import { chromeExtensionIds, originOfExtension } from '../src/chrome/link/extensions.ts';
import { encodeFrame, FrameDecoder } from '../src/chrome/link/frames.ts';
import { startLocalChannel } from '../src/chrome/link/local-channel.ts';
import { median, printMeasurement } from './measurements.ts';

const COMMANDS = 2000;
const AT_ONCE = 4;
const MEGABYTE = 1024 * 1024;
const HOST_SCRIPT = join(dirname(import.meta.dirname), 'build', 'chrome-native-host.mjs');
const PASSES_BYTES_ON = `const app = require('node:net').connect(process.env.SOCKET);
process.stdin.pipe(app); app.pipe(process.stdout);`;
const COMMAND = { tabId: 1, method: 'Runtime.evaluate', params: { expression: '1 + 1' } };

export async function measureChrome(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-'));
  try {
    const direct = await relayPlainly(join(folder, 'plain.sock'));
    const relayed = await relayByTheApp(folder);
    const longer = relayed.one - direct;
    printMeasurement(
      'command to Chrome',
      `${relayed.one.toFixed(2)} ms`,
      `${longer.toFixed(2)} ms more than without the app, wanted less than 1`,
    );
    const share = relayed.several / relayed.one;
    printMeasurement(
      `${AT_ONCE} parallel commands`,
      `${relayed.several.toFixed(2)} ms`,
      `${share.toFixed(2)} times one, wanted less than ${AT_ONCE}`,
    );
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  const small = decode(8);
  const large = decode(64);
  const perMegabyte = large / 64 / (small / 8);
  printMeasurement(
    '64 MiB in small pieces',
    `${large.toFixed(0)} ms`,
    `${perMegabyte.toFixed(2)} times the time per MiB of 8 MiB, wanted less than 2`,
  );
}

type Host = ChildProcessByStdio<Writable, Readable, null>;

/** Responds to the app's requests as the extension does. */
function respond(host: Host, responseOf: (message: Record<string, unknown>) => object | undefined) {
  const decoder = new FrameDecoder(Number.POSITIVE_INFINITY);
  host.stdout.on('data', (piece: Buffer) => {
    for (const body of decoder.push(piece)) {
      const reply = responseOf(JSON.parse(body.toString()));
      if (reply) host.stdin.write(encodeFrame(reply));
    }
  });
}

const responseTo = ({ type, id }: Record<string, unknown>) =>
  type === 'request' ? { type: 'response', id, result: { value: 2 } } : undefined;

function start(values: readonly string[], environment: NodeJS.ProcessEnv): Host {
  return spawn(process.execPath, values, {
    env: { ...process.env, ...environment },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
}

async function timeEach(ask: (id: number) => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let id = 1; id <= COMMANDS; id += 1) {
    const askedAt = performance.now();
    await ask(id);
    times.push(performance.now() - askedAt);
  }
  return median(times);
}

async function relayPlainly(path: string): Promise<number> {
  const server = createServer().listen(path);
  await once(server, 'listening');
  const host = start(['-e', PASSES_BYTES_ON], { SOCKET: path });
  respond(host, responseTo);
  const [socket]: Socket[] = await once(server, 'connection');
  const decoder = new FrameDecoder(Number.POSITIVE_INFINITY);
  let finish = () => {};
  socket?.on('data', (piece: Buffer) => {
    for (const body of decoder.push(piece)) {
      JSON.parse(body.toString());
      finish();
    }
  });
  const time = await timeEach((id) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    finish = resolve;
    socket?.write(encodeFrame({ type: 'request', id, method: 'debugger.send', params: COMMAND }));
    return promise;
  });
  host.kill();
  socket?.destroy();
  server.close();
  return time;
}

async function relayByTheApp(folder: string): Promise<{ one: number; several: number }> {
  const uid = process.getuid?.();
  const { platform } = process;
  const location = channelLocation({ platform, directory: folder, userName: 'bench', uid });
  const bridge = createChromeBridge({
    extensionIds: chromeExtensionIds,
    extensionDirectory: folder,
    extensionVersion: '1.0.0',
    hostName: 'bench',
    deskVersion: '1.0.0',
    installation: { check: async () => 'installed', install: async () => ({ ok: true }) },
    readPolicies: async () => [],
    designation: { load: async () => undefined, save: async () => {} },
    log() {},
  });
  const channel = await startLocalChannel({ location, uid, onHost: bridge.acceptHost, log() {} });
  const host = start([HOST_SCRIPT, originOfExtension(chromeExtensionIds.offline)], {
    ORVANE_AI_CHROME_TOKEN_FILE: location.tokenFile,
  });
  respond(host, responseTo);
  const hello = {
    protocol: 2,
    extensionVersion: '1.0.0',
    chromeVersion: '156',
    profileId: 'aaaaaaaa',
  };
  const connected = new Promise<void>((resolve) => bridge.onConnection(() => resolve()));
  host.stdin.write(encodeFrame({ type: 'hello', ...hello }));
  await connected;
  const ask = () => bridge.current()?.request('debugger.send', COMMAND) ?? Promise.reject();
  const one = await timeEach(ask);
  const several = await timeEach(() => Promise.all(Array.from({ length: AT_ONCE }, ask)));
  await channel.close();
  host.kill();
  return { one, several };
}

/** Decodes a message that arrives in pieces of 64 KiB, as from Chrome. Returns the milliseconds. */
function decode(megabytes: number): number {
  const frame = encodeFrame('x'.repeat(megabytes * MEGABYTE - 2));
  const startedAt = performance.now();
  const decoder = new FrameDecoder(64 * MEGABYTE);
  let bodies = 0;
  for (let at = 0; at < frame.length; at += 65_536) {
    bodies += decoder.push(frame.subarray(at, at + 65_536)).length;
  }
  if (bodies !== 1) throw new Error('The frame did not come out');
  return performance.now() - startedAt;
}
