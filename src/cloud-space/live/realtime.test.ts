import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CloudSpaceUpdate } from '../records.ts';
import { createScriptedServer } from '../test-server.ts';
import { createCloudSpaceRealtime } from './realtime.ts';

type Stream = ReadableStreamDefaultController<Uint8Array>;

const SERVER_DATE = 'Fri, 01 Jan 2027 12:00:00 GMT';

/** The server's streams, each opened by one request, and what the page is told. */
function atWork(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  t.mock.method(Math, 'random', () => 0.5);
  const server = createScriptedServer(() => [200]);
  const streams: Stream[] = [];
  const told: string[] = [];
  const read: string[] = [];
  const serverTimes: number[] = [];
  let reachable = true;

  const realtime = createCloudSpaceRealtime({
    access: {
      ...server.access,
      async fetch(_, { signal } = {}) {
        if (!reachable) throw new Error('No connection');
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
        read.push('overview');
        return { kind: 'failed' };
      },
      async messages(channelId) {
        read.push(channelId);
        return { kind: 'failed' };
      },
    },
    attention: {
      async refresh() {
        read.push('attention');
      },
      revalidate: () => void read.push('revalidate'),
      clear: () => void read.push('clear'),
    },
    onWorkspaceChanged: () => void told.push('moved'),
    onConnected: (serverTime) => void serverTimes.push(serverTime),
    log() {},
  });
  realtime.subscribe((update: CloudSpaceUpdate) => {
    told.push('state' in update ? update.state : update.kind);
  });
  t.after(() => realtime.stop());

  return {
    realtime,
    streams,
    told,
    read,
    serverTimes,
    server,
    reach(next: boolean) {
      reachable = next;
    },
    send: (text: string | Uint8Array, stream = streams.at(-1)) =>
      stream?.enqueue(typeof text === 'string' ? Buffer.from(text) : text),
    /** Lets the time pass in steps, and all that follows from each come about. */
    async passes(seconds: number) {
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

test('what the page shows is read again, once for several notices', async (t) => {
  const { realtime, told, read, send, passes } = atWork(t);
  realtime.start();
  await passes(0.1);
  realtime.setFocus({ channelId: 'c1' });
  read.length = 0;
  send(notice('channel.messages', { channelId: 'c1' }));
  await passes(0.1);
  send(notice('channel.messages', { channelId: 'c1' }));
  send(notice('channel.messages', { channelId: 'c2' }));
  send(notice('thread', { messageId: 'closed' }));
  await passes(1);
  assert.deepEqual(read, ['c1']);
  assert.deepEqual(told, ['live', 'messages']);

  // Cut inside a character and inside a line's end.
  const bytes = Buffer.from(`: 你好\r\n${notice('attention').replaceAll('\n', '\r\n')}`);
  for (const [from, to] of [
    [0, 4],
    [4, bytes.length - 1],
    [bytes.length - 1, bytes.length],
  ]) {
    send(bytes.subarray(from, to));
    await passes(0.05);
  }
  await passes(1);
  assert.deepEqual(read, ['c1', 'attention']);
});

test('reconnects at once after sleep and refreshes what the page shows', async (t) => {
  const { realtime, streams, told, read, serverTimes, passes } = atWork(t);
  realtime.start();
  await passes(0.1);
  assert.deepEqual(serverTimes, [Date.parse(SERVER_DATE)]);
  realtime.setFocus({ channelId: 'c1' });
  read.length = 0;
  realtime.retryNow();
  await passes(0.5);
  assert.equal(streams.length, 2);
  assert.deepEqual(read.toSorted(), ['attention', 'c1', 'overview']);
  assert.ok(!told.includes('offline'));
});

test('a lost connection is told once, tried ever more rarely, and caught up with', async (t) => {
  const { realtime, streams, told, read, reach, passes } = atWork(t);
  realtime.start();
  await passes(0.1);
  realtime.setFocus({ channelId: 'c1', threadRootId: 'root' });
  for (const seconds of [2, 4, 8]) {
    const before = streams.length;
    streams.at(-1)?.close();
    await passes(seconds - 0.2);
    assert.equal(streams.length, before);
    await passes(0.4);
    assert.equal(streams.length, before + 1);
  }
  reach(false);
  streams.at(-1)?.close();
  await passes(100);
  assert.deepEqual(told.filter((word) => word === 'offline').length, 1);
  assert.ok(read.includes('clear'));

  reach(true);
  told.length = 0;
  read.length = 0;
  realtime.retryNow();
  await passes(1);
  assert.deepEqual(read.toSorted(), ['attention', 'c1', 'overview']);
  assert.deepEqual(told.toSorted(), ['live', 'messages', 'overview', 'thread']);
});

test('a stream that has gone quiet is opened anew', async (t) => {
  const { realtime, streams, send, passes } = atWork(t);
  realtime.start();
  await passes(0.1);
  for (let minute = 0; minute < 9; minute += 0.25) {
    send(': here\n\n');
    await passes(15);
  }
  assert.equal(streams.length, 1);
  await passes(35);
  assert.equal(streams.length, 2);
});

test('in another workspace nothing of the former one stays', async (t) => {
  const { realtime, streams, told, read, server, passes } = atWork(t);
  realtime.start();
  await passes(0.1);
  realtime.setFocus({ channelId: null });
  server.moveTo('birch');
  realtime.start();
  realtime.start();
  await passes(1);
  assert.equal(streams.length, 2);
  assert.deepEqual(told, ['live', 'moved', 'overview']);
  assert.deepEqual(read, ['revalidate', 'attention', 'overview']);

  realtime.stop();
  assert.equal(realtime.connectionState(), null);
  assert.equal(told.at(-1), 'reset');
});
