import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { createGatewayBroker, type GatewayBrokerOptions } from './broker.ts';

interface Received {
  readonly method: string | undefined;
  readonly url: string | undefined;
  readonly headers: Readonly<Record<string, unknown>>;
  readonly body: Buffer;
}

/** A gateway that answers as it is told, behind a running broker. */
async function start(
  t: TestContext,
  answer: (request: IncomingMessage, response: ServerResponse) => void,
  options: Partial<GatewayBrokerOptions> = {},
) {
  const received: Received[] = [];
  const log: string[] = [];
  const gateway = createServer(async (request, response) => {
    const { method, url, headers } = request;
    received.push({ method, url, headers, body: await buffer(request) });
    answer(request, response);
  }).listen(0, '127.0.0.1');
  await once(gateway, 'listening');
  const address = gateway.address();
  const broker = createGatewayBroker({
    gatewayBaseUrl: `http://127.0.0.1:${typeof address === 'object' && address?.port}`,
    preferredPort: 0,
    getAccessToken: async () => 'person',
    locale: () => 'en',
    log: (line) => log.push(line),
    ...options,
  });
  const info = await broker.start();
  t.after(async () => {
    await broker.stop();
    gateway.closeAllConnections();
    gateway.close();
  });

  const send = (route: string, init: RequestInit = {}) => {
    const [method = '', path] = route.split(' ');
    return fetch(`http://127.0.0.1:${info.port}${path}`, {
      method,
      ...init,
      headers: { authorization: `Bearer ${info.localToken}`, ...init.headers },
    });
  };
  return { broker, gateway, received, log, send };
}

test('the gateway sees the person, the body and nothing else of the caller', async (t) => {
  const { received, send } = await start(t, (_, response) => {
    const headers = {
      'x-request-id': 'g-1',
      'x-zavro-charged-microcredits': '7',
      server: 'secret',
    };
    response.writeHead(201, { ...headers, 'content-type': 'audio/ogg' }).end(Buffer.from([0, 255]));
  });
  const body = Buffer.from([0, 10, 200, 255]);
  const answer = await send('POST /v1/tools/tts?voice=low', {
    body,
    headers: {
      cookie: 'a=b',
      'x-request-id': 'turn:1',
      'content-type': 'text/x-odd',
      accept: 'audio/*',
    },
  });
  assert.deepEqual(received[0]?.body, body);
  const { host, connection, ...sent } = received[0]?.headers ?? {};
  assert.deepEqual(
    [received[0]?.method, received[0]?.url, sent],
    [
      'POST',
      '/v1/tools/tts',
      {
        authorization: 'Bearer person',
        accept: 'audio/*',
        'content-type': 'text/x-odd',
        'content-length': '4',
        'x-request-id': 'turn:1',
      },
    ],
  );
  assert.equal(answer.status, 201);
  assert.deepEqual(Buffer.from(await answer.arrayBuffer()), Buffer.from([0, 255]));
  const {
    date,
    connection: _,
    'keep-alive': __,
    'transfer-encoding': ___,
    ...passed
  } = Object.fromEntries(answer.headers);
  assert.deepEqual(passed, {
    'content-type': 'audio/ogg',
    'x-request-id': 'g-1',
    'x-zavro-charged-microcredits': '7',
  });

  await send('GET /v1/models?all=1', { headers: { 'x-request-id': 'two words' } });
  await send('GET /v1/me/usage/breakdown?from=%201&to=2');
  assert.deepEqual(
    received
      .slice(1)
      .map(({ url, headers }) => [url, headers['x-request-id'], headers['content-type']]),
    [
      ['/v1/models', undefined, undefined],
      ['/v1/me/usage/breakdown?from=%201&to=2', undefined, undefined],
    ],
  );
});
