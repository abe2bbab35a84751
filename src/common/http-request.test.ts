import assert from 'node:assert/strict';
import http from 'node:http';
import { test } from 'node:test';
import { serveForTest } from '../../peers/common/listen.ts';
import { sendHttpRequest } from './http-request.ts';

const { signal } = new AbortController();
const GET = { method: 'GET', headers: {}, signal };

test('sends requests directly although the environment names a proxy', async (t) => {
  const { origin } = await serveForTest(t, (_request, response) => void response.end());
  // Node does this when the variable NODE_USE_ENV_PROXY is set.
  const { globalAgent } = http;
  http.globalAgent = new http.Agent({ proxyEnv: { HTTP_PROXY: 'http://127.0.0.1:1' } });
  t.after(() => {
    http.globalAgent = globalAgent;
  });

  const response = await sendHttpRequest(origin, GET);
  assert.equal(response.resume().statusCode, 200);
});

test('repeats a request on a new connection only if the caller allows it', async (t) => {
  const { origin } = await serveForTest(t, ({ socket }, response) => {
    // The server answers one request on each connection, and closes it at the next one.
    if (socket.bytesWritten > 0) socket.destroy();
    else response.end();
  });
  const send = async (mayRepeat: boolean) => {
    const response = await sendHttpRequest(origin, { ...GET, mayRepeat });
    for await (const _ of response);
    return response.statusCode;
  };
  assert.equal(await send(false), 200);
  await assert.rejects(send(false), { code: 'ECONNRESET' });
  assert.equal(await send(true), 200);
  assert.equal(await send(true), 200);
});
