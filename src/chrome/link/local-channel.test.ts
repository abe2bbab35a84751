import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { channelLocation } from './channel-location.ts';
import { encodeFrame, FrameDecoder, FrameTooLargeError } from './frames.ts';
import { channelProof, hostHello } from './handshake.ts';
import type { HostLink } from './host-link.ts';
import { startLocalChannel } from './local-channel.ts';

const ORIGIN = `chrome-extension://${'a'.repeat(32)}/`;
const CHALLENGE = '0'.repeat(64);

test('decodes frames however the stream is split', () => {
  const values = ['', { name: '频道' }, Array(500).fill('x')];
  const bytes = Buffer.concat(values.map(encodeFrame));
  for (const size of [1, 3, 7, bytes.length]) {
    const decoder = new FrameDecoder(10_000);
    const bodies: Buffer[] = [];
    for (let at = 0; at < bytes.length; at += size) {
      bodies.push(...decoder.push(bytes.subarray(at, at + size)));
    }
    assert.deepEqual(
      bodies.map((body) => JSON.parse(body.toString())),
      values,
    );
  }
  const header = Buffer.from([11, 0, 0, 0]);
  assert.throws(() => new FrameDecoder(10).push(header), FrameTooLargeError);
});

async function openChannel(t: TestContext) {
  const directory = folderWith(t);
  const location = channelLocation({
    platform: 'linux',
    directory,
    userName: 'mei',
    uid: undefined,
  });
  const hosts: { link: HostLink; heard: unknown[] }[] = [];
  const start = () =>
    startLocalChannel({
      location,
      uid: process.getuid?.(),
      onHost(link) {
        const heard: unknown[] = [];
        link.onMessage((message) => heard.push(message));
        hosts.push({ link, heard });
      },
      log() {},
    });
  const channel = await start();
  t.after(() => channel.close());

  /** Connects like a native messaging host, and sends `after` together with its proof. */
  async function joinAs(secretOf: (secret: string) => string, ...after: readonly unknown[]) {
    const { address, secret } = JSON.parse(readFileSync(location.tokenFile, 'utf8'));
    const socket = connect(address);
    t.after(() => socket.destroy());
    socket.write(encodeFrame(hostHello(CHALLENGE, ORIGIN)));
    const decoder = new FrameDecoder(10_000);
    const [piece] = await once(socket, 'data');
    const desk = JSON.parse(String(decoder.push(piece)[0]));
    assert.equal(desk.proof, channelProof(secret, 'desk', CHALLENGE));
    const proof = channelProof(secretOf(secret), 'host', desk.challenge);
    const frames = [{ type: 'host-proof', proof }, ...after].map(encodeFrame);
    socket.write(Buffer.concat(frames));
    return socket;
  }
  return { channel, location, hosts, start, joinAs };
}

test('accepts a host that knows the secret, with the messages that follow its proof', async (t) => {
  const { channel, location, hosts, joinAs } = await openChannel(t);
  assert.equal(statSync(location.tokenFile).mode & 0o777, 0o600);
  const socket = await joinAs((secret) => secret, { type: 'hello' });
  while (hosts.length === 0) await new Promise(setImmediate);
  assert.deepEqual(hosts[0]?.heard, [{ type: 'hello' }]);
  assert.equal(hosts[0]?.link.callerOrigin, ORIGIN);

  const stranger = await joinAs((secret) => secret.toUpperCase(), { type: 'hello' });
  await once(stranger, 'close');
  assert.equal(hosts.length, 1);

  await channel.close();
  if (!socket.closed) await once(socket, 'close');
  assert.equal(existsSync(location.tokenFile), false);
});

test('rejects unknown clients, and does not start if a file is in the place of the socket', async (t) => {
  const { channel, location, hosts, start } = await openChannel(t);
  for (const hello of [
    {},
    { ...hostHello(CHALLENGE, undefined), hostProtocol: 1 },
    hostHello('F'.repeat(64), undefined),
  ]) {
    const socket = connect(channel.address);
    socket.write(encodeFrame(hello));
    await once(socket.resume(), 'close');
  }
  assert.equal(hosts.length, 0);
  await channel.close();
  writeFileSync(join(location.socketDirectory ?? '', 'host.sock'), '');
  await assert.rejects(start(), /something other than a socket/);
});
