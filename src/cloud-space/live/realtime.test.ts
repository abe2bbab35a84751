import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CloudSpaceUpdate } from '../records.ts';
import { createScriptedServer } from '../test-server.ts';
import { createCloudSpaceRealtime } from './realtime.ts';

type Stream = ReadableStreamDefaultController<Uint8Array>;

const SERVER_DATE = 'Fri, 01 Jan 2027 12:00:00 GMT';

/** Starts a live connection. Records its streams, the refreshed data and the updates for the page. */
function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  t.mock.method(Math, 'random', () => 0.5);
  const server = createScriptedServer(() => [200]);
  const streams: Stream[] = [];
  const updates: string[] = [];
  const refreshed: string[] = [];
  const serverTimes: number[] = [];
  let network: 'up' | 'down' | 'sign-in page' = 'up';

  const realtime = createCloudSpaceRealtime({
    access: {
      ...server.access,
      async request(_, { signal } = {}) {
        if (network === 'down') throw new Error('No connection');
        if (network === 'sign-in page') {
          return new Response('<p>Room number?</p>', { headers: { 'content-type': 'text/html' } });
        }
        const body = new ReadableStream<Uint8Array>({
          start(stream) {
            streams.push(stream);
            signal?.addEventListener('abort', () => stream.error(signal.reason));
          },
        });
        const headers = { 'content-type': 'text/event-stream', date: SERVER_DATE };
        return new Response(body, { headers });
      },
    },
    service: {
      async overview() {
        refreshed.push('overview');
        return { kind: 'failed' };
      },
      async messages(channelId) {
        refreshed.push(channelId);
        return { kind: 'failed' };
      },
    },
    attention: {
      async refresh() {
        refreshed.push('attention');
      },
      revalidate: () => void refreshed.push('revalidate'),
      clear: () => void refreshed.push('clear'),
    },
    onWorkspaceChanged: () => void updates.push('moved'),
    onConnected: (serverTime) => void serverTimes.push(serverTime),
    log() {},
  });
  realtime.subscribe((update: CloudSpaceUpdate) => {
    updates.push('state' in update ? update.state : update.kind);
  });
  t.after(() => realtime.stop());

  return {
    realtime,
    streams,
    updates,
    refreshed,
    serverTimes,
    server,
    setNetwork(next: typeof network) {
      network = next;
    },
    send: (text: string | Uint8Array, stream = streams.at(-1)) =>
      stream?.enqueue(typeof text === 'string' ? Buffer.from(text) : text),
    /** Moves the simulated clock in small steps, and lets other work run after each. */
    async pass(seconds: number) {
      for (let left = seconds * 20; left > 0; left -= 1) {
        t.mock.timers.tick(50);
        await settled();
      }
    },
  };
}

const settled = () => new Promise(setImmediate);
const notice = (scene: string, scope: object = {}) =>
  `event: read.invalidated\ndata: ${JSON.stringify({ scene, scope })}\n\n`;

test('refreshes what the page shows, once for several notices', async (t) => {
  const { realtime, updates, refreshed, send, pass } = setUp(t);
  realtime.start();
  await pass(0.1);
  realtime.setFocus({ channelId: 'c1' });
  refreshed.length = 0;
  send(notice('channel.messages', { channelId: 'c1' }));
  await pass(0.1);
  send(notice('channel.messages', { channelId: 'c1' }));
  send(notice('channel.messages', { channelId: 'c2' }));
  send(notice('thread', { messageId: 'closed' }));
  await pass(1);
  assert.deepEqual(refreshed, ['c1']);
  assert.deepEqual(updates, ['live', 'messages']);

  // Split inside a character and inside a line break.
  const bytes = Buffer.from(`: 你好\r\n${notice('attention').replaceAll('\n', '\r\n')}`);
  for (const [from, to] of [
    [0, 4],
    [4, bytes.length - 1],
    [bytes.length - 1, bytes.length],
  ]) {
    send(bytes.subarray(from, to));
    await pass(0.05);
  }
  await pass(1);
  assert.deepEqual(refreshed, ['c1', 'attention']);
});

test('reconnects at once after sleep and refreshes what the page shows', async (t) => {
  const { realtime, streams, updates, refreshed, serverTimes, pass } = setUp(t);
  realtime.start();
  await pass(0.1);
  assert.deepEqual(serverTimes, [Date.parse(SERVER_DATE)]);
  realtime.setFocus({ channelId: 'c1' });
  refreshed.length = 0;
  realtime.retryNow();
  await pass(0.5);
  assert.equal(streams.length, 2);
  assert.deepEqual(refreshed.toSorted(), ['attention', 'c1', 'overview']);
  assert.ok(!updates.includes('offline'));
});

test('reports a lost connection once, retries with a growing delay, and then refreshes', async (t) => {
  const { realtime, streams, updates, refreshed, setNetwork, pass } = setUp(t);
  realtime.start();
  await pass(0.1);
  realtime.setFocus({ channelId: 'c1', threadRootId: 'root' });
  for (const seconds of [2, 4, 8]) {
    const before = streams.length;
    streams.at(-1)?.close();
    await pass(seconds - 0.2);
    assert.equal(streams.length, before);
    await pass(0.4);
    assert.equal(streams.length, before + 1);
  }
  for (const network of ['down', 'sign-in page'] as const) {
    updates.length = 0;
    setNetwork(network);
    streams.at(-1)?.close();
    await pass(100);
    assert.deepEqual(updates.filter((update) => update === 'offline').length, 1);
    assert.ok(refreshed.includes('clear'));

    setNetwork('up');
    updates.length = 0;
    refreshed.length = 0;
    realtime.retryNow();
    await pass(1);
    assert.deepEqual(refreshed.toSorted(), ['attention', 'c1', 'overview']);
    assert.deepEqual(updates.toSorted(), ['live', 'messages', 'overview', 'thread']);
  }
});

test('reopens a stream that has sent no notice for a long time', async (t) => {
  const { realtime, streams, send, pass } = setUp(t);
  realtime.start();
  await pass(0.1);
  for (let minute = 0; minute < 9; minute += 0.25) {
    send(': here\n\n');
    await pass(15);
  }
  assert.equal(streams.length, 1);
  await pass(35);
  assert.equal(streams.length, 2);
});

test('reconnects and refreshes in another workspace', async (t) => {
  const { realtime, streams, updates, refreshed, server, pass } = setUp(t);
  realtime.start();
  await pass(0.1);
  realtime.setFocus({ channelId: null });
  server.moveTo('birch');
  realtime.start();
  realtime.start();
  await pass(1);
  assert.equal(streams.length, 2);
  assert.deepEqual(updates, ['live', 'moved', 'overview']);
  assert.deepEqual(refreshed, ['revalidate', 'attention', 'overview']);

  realtime.stop();
  assert.equal(realtime.connectionState(), null);
  assert.equal(updates.at(-1), 'reset');
});
