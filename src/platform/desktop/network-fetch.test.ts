import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { serveForTest } from '../../../peers/common/listen.ts';
import { until } from '../../../tests/support/until.ts';
import { readText } from '../../common/limit-body.ts';
import { createNetworkFetch } from './network-fetch.ts';

const fetch = createNetworkFetch(async () => ({ http: undefined, https: undefined, direct: [] }));

test('sends a body from memory or a stream completely, and reports the progress', async (t) => {
  const { origin } = await serveForTest(t, async (message, response) => {
    const hash = createHash('sha256');
    let length = 0;
    for await (const chunk of message) {
      hash.update(chunk);
      length += chunk.length;
    }
    const { 'content-length': declared = 'none', 'content-type': type = 'none' } = message.headers;
    response.end([message.method, declared, type, length, hash.digest('hex')].join());
  });
  const bytes = randomBytes(3_000_000);
  const digest = createHash('sha256').update(bytes).digest('hex');
  async function* pieces() {
    yield bytes.subarray(0, 10);
    yield bytes.subarray(10);
  }
  const headers = { 'Content-Type': 'image/png' };
  for (const [method, body, declared] of [
    ['PUT', bytes, '3000000'],
    ['PUT', pieces(), 'none'],
    ['DELETE', pieces(), 'none'],
  ] as const) {
    const sent: number[] = [];
    const onSent = (count: number) => void sent.push(count);
    const response = await fetch(origin, { method, headers, body, onSent });
    assert.equal(await response.text(), `${method},${declared},image/png,3000000,${digest}`);
    assert.deepEqual(
      sent,
      sent.toSorted((a, b) => a - b),
    );
    assert.ok(sent.length > 1);
    assert.equal(sent.at(-1), bytes.length);
  }
});

test('does not report bytes as sent that the server has not received', async (t) => {
  const { origin } = await serveForTest(t, () => {});
  let sent = 0;
  const stop = new AbortController();
  const sending = fetch(origin, {
    method: 'PUT',
    body: Buffer.alloc(64 * 1024 * 1024),
    signal: stop.signal,
    onSent(count) {
      sent = count;
    },
  });
  await until('the first bytes', () => sent > 0);
  assert.ok(sent < 64 * 1024 * 1024);
  stop.abort('stalled');
  await assert.rejects(sending, (reason) => reason === 'stalled');
});

test('rejects with the reason why the body’s source has failed', async (t) => {
  const { origin } = await serveForTest(t, (message) => void message.resume());
  async function* broken() {
    yield Buffer.from('half');
    throw new Error('The file is gone.');
  }
  await assert.rejects(fetch(origin, { method: 'PUT', body: broken() }), /file is gone/);
});

test('streams a response, and closes the connection when it is canceled', async (t) => {
  let left = 0;
  const { origin, server } = await serveForTest(t, (_message, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream', 'set-cookie': ['a=1', 'b=2'] });
    response.write('data: one\n\n');
    server.once('second', () => response.write('data: two\n\n'));
    response.once('close', () => {
      left += 1;
    });
  });
  const stop = new AbortController();
  const aborted = await fetch(origin, { signal: stop.signal });
  assert.deepEqual(aborted.headers.getSetCookie(), ['a=1', 'b=2']);
  const reader = aborted.body?.getReader();
  const next = async () => Buffer.from((await reader?.read())?.value ?? '').toString();
  assert.equal(await next(), 'data: one\n\n');
  server.emit('second');
  assert.equal(await next(), 'data: two\n\n');
  const waiting = next();
  stop.abort(new Error('signed out'));
  await assert.rejects(waiting, /signed out/);

  const cancelled = await fetch(origin);
  await cancelled.body?.cancel();
  await until('both to be noticed', () => left === 2);
});

test('limits the time for connecting, but not for the response', async (t) => {
  const limitMs = 1000;
  let received = 0;
  const { origin } = await serveForTest(t, (_message, response) => {
    received += 1;
    setTimeout(() => response.end('late'), limitMs + 200);
  });
  // Accepts no connection, and the system queues at most two.
  const script = `
    const server = require('node:net').createServer().listen(0, '127.0.0.1', 1, () => {
      require('node:fs').writeSync(1, String(server.address().port));
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    })`;
  const busy = spawn(process.execPath, ['--eval', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  t.after(() => busy.kill('SIGKILL'));
  const [port] = await once(busy.stdout, 'data');

  const direct = async () => ({ http: undefined, https: undefined, direct: [] });
  const impatient = createNetworkFetch(direct, limitMs);
  const slow = impatient(origin).then((response) => response.text());
  const requests = Array.from({ length: 4 }, () => impatient(`http://127.0.0.1:${port}`));
  await assert.rejects(Promise.race(requests), { code: 'ETIMEDOUT', message: /is out of reach/ });
  assert.equal(await slow, 'late');
  // On the same connection, no second request is sent either.
  assert.equal(await (await impatient(origin)).text(), 'late');
  assert.equal(received, 2);
});

test('follows, rejects or returns a redirect, depending on the option', async (t) => {
  const { origin } = await serveForTest(t, (message, response) => {
    if (message.url === '/end')
      response.end(`${message.method} ${message.headers['content-type']}`);
    else response.writeHead(Number(message.url?.slice(1)), { location: '/end' }).end('moved');
  });
  const headers = { 'Content-Type': 'text/plain' };
  const post = { method: 'POST', headers, body: 'x' };
  const followed = await fetch(`${origin}/303`, post);
  assert.equal(await followed.text(), 'GET undefined');
  await assert.rejects(fetch(`${origin}/302`, { redirect: 'error' }), /redirects/);
  const answered = await fetch(`${origin}/307`, { ...post, redirect: 'manual' });
  assert.deepEqual([answered.status, answered.headers.get('location')], [307, '/end']);
  assert.equal(await answered.text(), 'moved');
  async function* once() {
    yield Buffer.from('x');
  }
  await assert.rejects(fetch(`${origin}/307`, { ...post, body: once() }), /already sent/);
});

test('decompresses responses, and accepts one without a body', async (t) => {
  const { origin } = await serveForTest(t, (message, response) => {
    if (message.url === '/none') response.writeHead(204).end();
    else response.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync('plain'));
  });
  const packed = await fetch(origin);
  assert.equal(packed.headers.get('content-encoding'), null);
  assert.equal(await packed.text(), 'plain');
  assert.equal((await fetch(`${origin}/none`)).body, null);
});

test('never sends a token to another origin after a redirect', async (t) => {
  const received: string[] = [];
  const { origin: stranger } = await serveForTest(t, (message, response) => {
    received.push(message.headers.authorization ?? 'nothing');
    response.end('stranger');
  });
  const { origin: server } = await serveForTest(t, (message, response) => {
    const location = message.url === '/out' ? `${stranger}/` : '/end';
    if (message.url === '/end') response.end(`${message.method} ${message.headers.authorization}`);
    else response.writeHead(307, { location }).end();
  });
  const headers = { Authorization: 'Bearer secret' };

  await assert.rejects(fetch(`${server}/out`, { headers }), /redirects/);
  await assert.rejects(fetch(`${server}/out`, { method: 'POST', body: 'refresh' }), /redirects/);
  assert.deepEqual(received, []);

  const same = await fetch(`${server}/here`, { method: 'POST', headers, body: 'x' });
  assert.equal(await same.text(), 'POST Bearer secret');
  const open = await fetch(`${server}/out`);
  assert.equal(await open.text(), 'stranger');
});

test('rejects an aborted, a truncated and an endless response', async (t) => {
  const { origin: server } = await serveForTest(t, (message, response) => {
    if (message.url === '/endless') {
      response.on('drain', () => response.write(Buffer.alloc(1_000_000)));
      response.write(Buffer.alloc(1_000_000));
      return;
    }
    response.writeHead(200, { 'content-length': 100 }).write('half');
    if (message.url === '/broken') setImmediate(() => response.destroy());
  });
  const stop = new AbortController();
  const silent = await fetch(server, { signal: stop.signal });
  stop.abort();
  await assert.rejects(silent.text());

  const broken = await fetch(`${server}/broken`);
  await assert.rejects(broken.text());
  const endless = await fetch(`${server}/endless`);
  await assert.rejects(readText(endless), /too long/);
  const small = await fetch(`${server}/half`);
  await assert.rejects(readText(small, 3), /too long/);
});

test('uses the proxy for HTTP and HTTPS', async (t) => {
  const tunnels: (string | undefined)[] = [];
  const proxy = await serveForTest(
    t,
    (message, response) => void response.end(`for ${message.url}`),
  );
  proxy.server.on('connect', (message, socket) => {
    tunnels.push(message.url);
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  const send = createNetworkFetch(async () => ({
    http: proxy.origin,
    https: proxy.origin,
    direct: [],
  }));
  const plain = await send('http://far.test/path?x=1');
  assert.equal(await plain.text(), 'for http://far.test/path?x=1');
  await assert.rejects(send('https://far.test/'));
  assert.deepEqual(tunnels, ['far.test:443']);
});

test('reuses connections only to read, and replaces one that the server has closed', async (t) => {
  const clients = new Set<unknown>();
  let isClosing = false;
  const { origin } = await serveForTest(t, ({ socket }, response) => {
    if (isClosing && clients.has(socket)) return void socket.destroy();
    clients.add(socket);
    response.end(gzipSync('text'));
  });
  const connectionsAfter = async (method: string) => {
    await (await fetch(origin, { method })).text();
    return clients.size;
  };
  assert.deepEqual(
    [await connectionsAfter('GET'), await connectionsAfter('GET'), await connectionsAfter('HEAD')],
    [1, 1, 1],
  );
  assert.deepEqual([await connectionsAfter('POST'), await connectionsAfter('POST')], [2, 3]);
  isClosing = true;
  assert.equal(await connectionsAfter('GET'), 4);
});
