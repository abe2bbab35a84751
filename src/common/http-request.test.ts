import assert from 'node:assert/strict';
import http, { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { sendHttpRequest } from './http-request.ts';

test('sends requests directly although the environment names a proxy', async (t) => {
  const server = createServer((_request, response) => response.end()).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await new Promise((resolve) => server.once('listening', resolve));
  // Node does this when the variable NODE_USE_ENV_PROXY is set.
  const { globalAgent } = http;
  http.globalAgent = new http.Agent({ proxyEnv: { HTTP_PROXY: 'http://127.0.0.1:1' } });
  t.after(() => {
    http.globalAgent = globalAgent;
  });

  const { port } = server.address() as AddressInfo;
  const { signal } = new AbortController();
  const request = { method: 'GET', headers: {}, signal };
  const response = await sendHttpRequest(`http://127.0.0.1:${port}/`, request);
  assert.equal(response.resume().statusCode, 200);
});
