import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request as send } from 'node:http';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { createMyFilesRpcServer, type MyFilesRpcOptions } from './my-files-rpc.ts';

async function start(t: TestContext, execute: MyFilesRpcOptions['execute']) {
  const log: string[] = [];
  const server = createMyFilesRpcServer({ execute, log: (line) => log.push(line) });
  const { port, token } = await server.start();
  t.after(server.stop);

  /** Returns the status and the response's `kind`. Headers that are undefined are not sent. */
  async function ask(body: string | Buffer, changes: Record<string, string | undefined> = {}) {
    const { method = 'POST', path = '/v1/my-files', ...headers } = changes;
    const all = { authorization: `Bearer ${token}`, host: `127.0.0.1:${port}`, ...headers };
    const request = send({ port, method, path, headers: all });
    request.on('error', () => {}).end(body);
    const [response] = await once(request, 'response');
    return [response.statusCode, JSON.parse(await text(response)).kind];
  }
  return { server, port, token, ask, log };
}

test('serves only the harness, and only valid requests', async (t) => {
  const MOST = 25 * 1024 * 1024;
  const { token, port, ask, log } = await start(t, async (request) => {
    if (request === 1) throw new Error('secret');
    return { kind: `${JSON.stringify(request).length}` };
  });
  const localhost = { host: `localhost:${port}` };
  for (const [body, changes, status, kind] of [
    ['{}', {}, 200, '2'],
    ['{}', { authorization: `bearer ${token}` }, 401, 'unauthorized'],
    ['{}', { authorization: `Bearer ${token}0`, ...localhost }, 401, 'unauthorized'],
    ['{}', localhost, 403, 'forbidden'],
    ['{}', { origin: '' }, 403, 'forbidden'],
    ['{}', { method: 'PUT' }, 404, 'not-found'],
    ['{}', { path: '/v1/my-files?' }, 404, 'not-found'],
    ['', {}, 400, 'bad-request'],
    ['1', {}, 500, 'failed'],
    [`"${'a'.repeat(MOST - 2)}"`, {}, 200, `${MOST}`],
    [Buffer.alloc(MOST + 1), {}, 413, 'too-large'],
  ] as const) {
    assert.deepEqual(await ask(body, changes), [status, kind]);
  }
  assert.deepEqual(log, ['[my-files] a request failed; error=Error']);
});

test("limits the wait for a request's body, but not the time of an operation", {
  timeout: 60_000,
}, async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const received = Promise.withResolvers<void>();
  const { promise, resolve } = Promise.withResolvers<object>();
  const { port, token, ask } = await start(t, () => {
    received.resolve();
    return promise;
  });
  const slow = ask('{}');
  await received.promise;
  t.mock.timers.tick(60_000);
  resolve({ kind: 'ok' });
  assert.deepEqual(await slow, [200, 'ok']);

  const socket = connect(port, '127.0.0.1');
  socket.write(
    `POST /v1/my-files HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\nauthorization: Bearer ${token}\r\ncontent-length: 9\r\n\r\n{`,
  );
  const response = once(socket, 'data');
  while (!(await Promise.race([response, new Promise((next) => setImmediate(next, false))]))) {
    t.mock.timers.tick(15_000);
  }
  assert.match(String(await response), /^HTTP\/1\.1 408 .*\{"kind":"request-timeout"\}$/s);
  t.mock.timers.tick(1000);
  await once(socket, 'close');
});

test('aborts an operation when its client disconnects', async (t) => {
  const received = Promise.withResolvers<AbortSignal>();
  const { port, token } = await start(t, async (_, signal) => {
    received.resolve(signal);
    await once(signal, 'abort');
    return {};
  });
  const client = new AbortController();
  const address = `http://127.0.0.1:${port}/v1/my-files`;
  const headers = { authorization: `Bearer ${token}` };
  const left = assert.rejects(
    fetch(address, { method: 'POST', headers, body: '{}', signal: client.signal }),
  );
  const signal = await received.promise;
  client.abort();
  await once(signal, 'abort');
  await left;
});
