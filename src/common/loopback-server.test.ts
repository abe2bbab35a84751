import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { test } from 'node:test';
import { createLoopbackServer, keepResponseAlive, sendJson } from './loopback-server.ts';

const log: string[] = [];
const server = createLoopbackServer({
  opened: (port) => ({ port, token: 'first' }),
  handleRequest: (_request, response) => void response.end(),
  async upgrade({ url }, socket, head, info) {
    if (url === '/refused') throw new Error('not today');
    socket.write(`HTTP/1.1 101 Yes\r\n\r\n${info?.token} ${head}`);
    socket.on('data', (bytes) => socket.write(bytes));
  },
  handleError() {},
  log: (line) => log.push(line),
});

/** Requests another protocol. Returns the connection and the first data that it receives. */
async function switchProtocol(
  port: number,
  path: string,
): Promise<{ socket: Socket; received: string }> {
  const socket = connect(port, '127.0.0.1');
  socket.write(
    `GET ${path} HTTP/1.1\r\nhost: x\r\nconnection: upgrade\r\nupgrade: words\r\n\r\nhello`,
  );
  const first = await Promise.race([once(socket, 'data'), once(socket, 'close')]);
  return { socket, received: String(first[0]) };
}

test('takes over a connection that switches protocols, and closes it with the others', async () => {
  const { port } = await server.start();
  const { socket, received } = await switchProtocol(port, '/');
  assert.match(received, /^HTTP\/1.1 101 .*\r\n\r\nfirst hello$/);
  socket.write('more');
  assert.equal(String((await once(socket, 'data'))[0]), 'more');

  server.renew({ port, token: 'second' });
  await once(socket, 'close');
  const { socket: next, received: renewed } = await switchProtocol(port, '/');
  assert.match(renewed, /second hello$/);
  const { socket: broken } = await switchProtocol(port, '/');
  broken.resetAndDestroy();

  assert.equal((await switchProtocol(port, '/refused')).received, 'false');
  assert.deepEqual(log, ['a connection was not taken over (not today)']);

  await Promise.all([server.stop(), once(next, 'close')]);
});

test('reports a failure although the response has begun with blanks', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const begun = Promise.withResolvers<void>();
  const waiting = Promise.withResolvers<void>();
  const failing = createLoopbackServer({
    opened: (port) => port,
    async handleRequest(_request, response) {
      keepResponseAlive(response);
      begun.resolve();
      await waiting.promise;
      throw new Error('disk full');
    },
    handleError: (error, response) => sendJson(response, 500, { error: String(error) }),
    log() {},
  });
  t.after(failing.stop);
  const arriving = fetch(`http://127.0.0.1:${await failing.start()}/`);
  await begun.promise;
  t.mock.timers.tick(60_000);
  const response = await arriving;
  waiting.resolve();
  assert.equal(await response.text(), '  {"error":"Error: disk full"}');
});
