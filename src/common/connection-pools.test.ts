import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import http from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import { type TestContext, test } from 'node:test';
import { serveForTest } from '../../peers/common/listen.ts';
import { createConnectionPools } from './connection-pools.ts';
import { sendHttpRequest } from './http-request.ts';

const { signal } = new AbortController();

/** Starts a server that counts its connections. Its response ends when `finish` is called. */
async function start(t: TestContext) {
  const finish: (() => void)[] = [];
  const { origin, server } = await serveForTest(t, ({ url }, response) => {
    if (url === '/') return void response.end();
    response.write('first');
    finish.push(() => response.end(' last'));
  });
  let connections = 0;
  server.on('connection', () => {
    connections += 1;
  });
  return {
    async connectionsAfterRequest() {
      for await (const _ of await sendHttpRequest(origin, { method: 'GET', headers: {}, signal }));
      return connections;
    },
    beginResponse: () => sendHttpRequest(`${origin}/slow`, { method: 'GET', headers: {}, signal }),
    finish: () => finish.splice(0).map((end) => end()),
  };
}

/** Makes the system list no addresses, until the returned function is called. */
function disconnect(t: TestContext): () => void {
  const { mock } = t.mock.method(os, 'networkInterfaces', () => ({}));
  syncBuiltinESMExports();
  const reconnect = () => {
    mock.restore();
    syncBuiltinESMExports();
  };
  t.after(reconnect);
  return reconnect;
}

test('opens a new connection after a change of network and after a sleep', async (t) => {
  const server = await start(t);
  assert.equal(await server.connectionsAfterRequest(), 1);
  assert.equal(await server.connectionsAfterRequest(), 1);
  const reconnect = disconnect(t);
  assert.equal(await server.connectionsAfterRequest(), 2);
  reconnect();
  assert.equal(await server.connectionsAfterRequest(), 2);
  // Only the clock continues during a sleep, not the timers.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 3_600_000 });
  assert.equal(await server.connectionsAfterRequest(), 3);
});

test('lets a response pause during a short outage', {
  skip: process.platform !== 'linux' && 'Only Linux shows the timers of connections.',
}, async (t) => {
  const { origin } = await serveForTest(t, (_request, response) => void response.write('first'));
  const pool = createConnectionPools({ idleMs: 1000 })['http:'];
  const request = http.get(origin, { agent: pool });
  t.after(() => request.destroy());
  const [{ socket }] = await once(request, 'response');
  // The columns are: number, local and remote address, state, queues, timer and its remaining time.
  const port = socket.localPort.toString(16).toUpperCase().padStart(4, '0');
  const connections = readFileSync('/proc/net/tcp', 'utf8');
  const [, timer] =
    new RegExp(`^ *\\d+: \\w+:${port} \\S+ \\S+ \\S+ 02:(\\w+)`, 'm').exec(connections) ?? [];
  // After this time in hundredths of a second, the system closes a connection without a reply.
  assert.ok(Number.parseInt(timer ?? '', 16) > 3000);
});

test('ends a running response after a change of network, but not after a short outage', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const server = await start(t);
  const response = await server.beginResponse();
  for (let outage = 0; outage < 3; outage += 1) {
    const reconnect = disconnect(t);
    t.mock.timers.tick(25_000);
    reconnect();
    t.mock.timers.tick(5_000);
  }
  server.finish();
  assert.equal(String(Buffer.concat(await response.toArray())), 'first last');

  const lost = await server.beginResponse();
  disconnect(t);
  t.mock.timers.tick(30_000);
  await assert.rejects(lost.toArray());
});
