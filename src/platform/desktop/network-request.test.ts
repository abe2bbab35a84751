import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serveForTest } from '../../../peers/common/listen.ts';
import { createNetworkFetch } from './network-fetch.ts';
import { createNetworkRequest } from './network-request.ts';

const request = createNetworkRequest(
  createNetworkFetch(async () => ({ http: undefined, https: undefined, direct: [] })),
);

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

  await assert.rejects(request(`${server}/out`, { method: 'GET', headers }), /redirects/);
  await assert.rejects(
    request(`${server}/out`, { method: 'POST', headers: {}, body: 'refresh' }),
    /redirects/,
  );
  assert.deepEqual(received, []);

  const same = await request(`${server}/here`, { method: 'POST', headers, body: 'x' });
  assert.equal(await same.text(), 'POST Bearer secret');
  const open = await request(`${server}/out`, { method: 'GET', headers: {} });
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
  const silent = await request(server, { method: 'GET', headers: {}, signal: stop.signal });
  stop.abort();
  await assert.rejects(silent.text());

  const broken = await request(`${server}/broken`, { method: 'GET', headers: {} });
  await assert.rejects(broken.text());
  const endless = await request(`${server}/endless`, { method: 'GET', headers: {} });
  await assert.rejects(endless.text(), /too long/);
  const small = await request(`${server}/half`, { method: 'GET', headers: {}, maxBytes: 3 });
  await assert.rejects(small.text(), /too long/);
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
  const send = createNetworkRequest(
    createNetworkFetch(async () => ({ http: proxy.origin, https: proxy.origin, direct: [] })),
  );
  const plain = await send('http://far.test/path?x=1', { method: 'GET', headers: {} });
  assert.equal(await plain.text(), 'for http://far.test/path?x=1');
  await assert.rejects(send('https://far.test/', { method: 'GET', headers: {} }));
  assert.deepEqual(tunnels, ['far.test:443']);
});
