import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { test } from 'node:test';
import { createLoopbackServer } from './loopback-server.ts';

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

/** A connection that asks for another protocol, and what came back at first. */
async function change(port: number, path: string): Promise<{ socket: Socket; answer: string }> {
  const socket = connect(port, '127.0.0.1');
  socket.write(
    `GET ${path} HTTP/1.1\r\nhost: x\r\nconnection: upgrade\r\nupgrade: words\r\n\r\nhello`,
  );
  const first = await Promise.race([once(socket, 'data'), once(socket, 'close')]);
  return { socket, answer: String(first[0]) };
}

test('a connection that changes its protocol is taken over, and is cut with the others', async () => {
  const { port } = await server.start();
  const { socket, answer } = await change(port, '/');
  assert.match(answer, /^HTTP\/1.1 101 .*\r\n\r\nfirst hello$/);
  socket.write('more');
  assert.equal(String((await once(socket, 'data'))[0]), 'more');

  server.renew({ port, token: 'second' });
  await once(socket, 'close');
  const { socket: next, answer: renewed } = await change(port, '/');
  assert.match(renewed, /second hello$/);
  const { socket: broken } = await change(port, '/');
  broken.resetAndDestroy();

  assert.equal((await change(port, '/refused')).answer, 'false');
  assert.deepEqual(log, ['a connection was not taken over (not today)']);

  await Promise.all([server.stop(), once(next, 'close')]);
});
