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

  /** Answers the status and the body's kind. Headers that are undefined stay away. */
  async function ask(body: string | Buffer, changes: Record<string, string | undefined> = {}) {
    const { method = 'POST', path = '/v1/my-files', ...headers } = changes;
    const all = { authorization: `Bearer ${token}`, host: `127.0.0.1:${port}`, ...headers };
    const request = send({ port, method, path, headers: all });
    request.on('error', () => {}).end(body);
    const [answer] = await once(request, 'response');
    return [answer.statusCode, JSON.parse(await text(answer)).kind];
  }
  return { server, port, token, ask, log };
}

test('only the harness is served, and only what is a request', async (t) => {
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

test('a body that does not come is not waited for, but an operation is', {
  timeout: 60_000,
}, async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const asked = Promise.withResolvers<void>();
  const { promise, resolve } = Promise.withResolvers<object>();
  const { port, token, ask } = await start(t, () => {
    asked.resolve();
    return promise;
  });
  const slow = ask('{}');
  await asked.promise;
  t.mock.timers.tick(60_000);
  resolve({ kind: 'ok' });
  assert.deepEqual(await slow, [200, 'ok']);

  const caller = connect(port, '127.0.0.1');
  caller.write(
    `POST /v1/my-files HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\nauthorization: Bearer ${token}\r\ncontent-length: 9\r\n\r\n{`,
  );
  const answer = once(caller, 'data');
  while (!(await Promise.race([answer, new Promise((next) => setImmediate(next, false))]))) {
    t.mock.timers.tick(15_000);
  }
  assert.match(String(await answer), /^HTTP\/1\.1 408 .*\{"kind":"request-timeout"\}$/s);
  t.mock.timers.tick(1000);
  await once(caller, 'close');
});

test('an operation ends when its caller hangs up', async (t) => {
  const asked = Promise.withResolvers<AbortSignal>();
  const { port, token } = await start(t, async (_, signal) => {
    asked.resolve(signal);
    await once(signal, 'abort');
    return {};
  });
  const leaving = new AbortController();
  const address = `http://127.0.0.1:${port}/v1/my-files`;
  const headers = { authorization: `Bearer ${token}` };
  const left = assert.rejects(
    fetch(address, { method: 'POST', headers, body: '{}', signal: leaving.signal }),
  );
  const signal = await asked.promise;
  leaving.abort();
  await once(signal, 'abort');
  await left;
});
