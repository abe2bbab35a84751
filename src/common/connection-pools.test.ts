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

/** Makes the system list only these interfaces, until the returned function is called. */
function changeNetwork(t: TestContext, interfaces: object = {}): () => void {
  const { mock } = t.mock.method(os, 'networkInterfaces', () => interfaces);
  syncBuiltinESMExports();
  const restore = () => {
    mock.restore();
    syncBuiltinESMExports();
  };
  t.after(restore);
  return restore;
}

test('opens a new connection after a change of network and after a sleep', async (t) => {
  const server = await start(t);
  assert.equal(await server.connectionsAfterRequest(), 1);
  assert.equal(await server.connectionsAfterRequest(), 1);
  // The connection keeps its address, but its packets can take another way now.
  const vpn = [{ address: '10.8.0.2' }];
  changeNetwork(t, { ...os.networkInterfaces(), vpn });
  assert.equal(await server.connectionsAfterRequest(), 2);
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
    const reconnect = changeNetwork(t);
    t.mock.timers.tick(25_000);
    reconnect();
    t.mock.timers.tick(5_000);
  }
  server.finish();
  assert.equal(String(Buffer.concat(await response.toArray())), 'first last');

  const lost = await server.beginResponse();
  changeNetwork(t);
  t.mock.timers.tick(30_000);
  await assert.rejects(lost.toArray());
});
