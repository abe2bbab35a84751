import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { serveForTest } from '../../../peers/common/listen.ts';
import { until } from '../../../tests/support/until.ts';
import { createGatewayBroker, type GatewayBrokerOptions } from './broker.ts';

interface Received {
  readonly method: string | undefined;
  readonly url: string | undefined;
  readonly headers: Readonly<Record<string, unknown>>;
  readonly body: Buffer;
}

/** Starts a gateway that responds as the test wants, and a broker in front of it. */
async function start(
  t: TestContext,
  respond: (request: IncomingMessage, response: ServerResponse) => void,
  options: Partial<GatewayBrokerOptions> = {},
) {
  const received: Received[] = [];
  const log: string[] = [];
  const { server: gateway, origin } = await serveForTest(t, async (request, response) => {
    const { method, url, headers } = request;
    received.push({ method, url, headers, body: await buffer(request) });
    respond(request, response);
  });
  const broker = createGatewayBroker({
    gatewayBaseUrl: origin,
    preferredPort: 0,
    getAccessToken: async () => 'user token',
    refreshAccessToken: async () => null,
    onBilledRequestEnd: () => {},
    locale: () => 'en',
    log: (line) => log.push(line),
    ...options,
  });
  const info = await broker.start();
  t.after(broker.stop);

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

test("sends the gateway the user's token and the body, but nothing else from the caller", async (t) => {
  let billed = 0;
  const { received, send } = await start(
    t,
    (_, response) => {
      const headers = {
        'x-request-id': 'g-1',
        'x-zavro-charged-microcredits': '7',
        server: 'secret',
      };
      response.writeHead(201, { ...headers, 'content-type': 'audio/ogg' });
      response.end(Buffer.from([0, 255]));
    },
    {
      onBilledRequestEnd() {
        billed += 1;
      },
    },
  );
  const body = Buffer.from([0, 10, 200, 255]);
  const response = await send('POST /v1/tools/tts?voice=low', {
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
        authorization: 'Bearer user token',
        accept: 'audio/*',
        'content-type': 'text/x-odd',
        'content-length': '4',
        'x-request-id': 'turn:1',
      },
    ],
  );
  assert.equal(response.status, 201);
  assert.deepEqual(Buffer.from(await response.arrayBuffer()), Buffer.from([0, 255]));
  const {
    date,
    connection: _,
    'keep-alive': __,
    'transfer-encoding': ___,
    ...passed
  } = Object.fromEntries(response.headers);
  assert.deepEqual(passed, {
    'content-type': 'audio/ogg',
    'x-request-id': 'g-1',
    'x-zavro-charged-microcredits': '7',
  });

  await send('GET /v1/models?all=1', { headers: { 'x-request-id': 'two words' } });
  await send('GET /v1/me/usage/breakdown?from=%201&to=2');
  assert.equal(billed, 1);
  const headers = 'accept,authorization,connection,host';
  assert.deepEqual(
    received.slice(1).map((request) => [request.url, Object.keys(request.headers).sort().join()]),
    [
      ['/v1/models', headers],
      ['/v1/me/usage/breakdown?from=%201&to=2', headers],
    ],
  );
});

test('explains its own errors to the user, with a code', async (t) => {
  let token: string | null = 'user token';
  let asked = 0;
  let locale: 'zh' | 'en' = 'en';
  const { broker, gateway, received, log, send } = await start(t, (_, response) => response.end(), {
    getAccessToken: async () => {
      asked += 1;
      if (token === 'failing') throw new Error('the keychain is locked');
      return token;
    },
    locale: () => locale,
  });
  const refusal = async (route: string, init?: RequestInit) => {
    const response = await send(route, init);
    const code = response.headers.get('x-zavro-error-code');
    return `${response.status} ${code} ${(await response.text()).split('. ')[0]}`;
  };
  const chat = 'POST /v1/chat/completions';
  const localToken = broker.info?.localToken;

  for (const authorization of ['', 'Bearer', `Basic ${localToken}`, `Bearer ${localToken}x`]) {
    assert.equal(
      await refusal(chat, { headers: { authorization } }),
      "401 invalid_broker_token Orvane AI's local model relay turned this request away because its local token did not match",
    );
  }
  for (const route of ['GET /v1/chat/completions', 'POST /v1/models', 'GET /v1/__proto__']) {
    assert.equal(
      await refusal(`${route}?a=b`),
      `404 unknown_route Orvane AI's local model relay does not serve ${route}.`,
    );
  }
  const tooMuch = 8 * 1024 * 1024 + 1;
  assert.equal(
    await refusal('POST /v1/tools/asr', { body: Buffer.alloc(tooMuch) }),
    '413 request_too_large This request is too large and was not sent',
  );
  assert.deepEqual([asked, received.length], [0, 0]);

  for (token of [null, '', 'failing']) {
    assert.equal(
      await refusal(chat),
      '401 not_signed_in Nobody is signed in to Orvane AI, so there is no credential to send to AI Gateway',
    );
  }
  assert.deepEqual(log.slice(1), ['[broker] the session could not provide an access token']);
  assert.equal(received.length, 0);

  token = 'user token';
  const authorization = ` bearer\t ${localToken}`;
  const body = Buffer.alloc(tooMuch - 1, 'a');
  await send('POST /v1/tools/asr', { body, headers: { authorization } });
  assert.ok(received[0]?.body.equals(body));

  gateway.close();
  gateway.closeAllConnections();
  locale = 'zh';
  assert.match(await refusal(chat), /^502 gateway_unreachable 连不上 AI Gateway（ECONNREFUSED），/);
});

test('never takes the sign-in page of a hotel for the response of a model', async (t) => {
  let page: { status: number; headers: OutgoingHttpHeaders } | undefined;
  let billed = 0;
  const { send } = await start(
    t,
    (_, response) => {
      response.writeHead(page?.status ?? 500, page?.headers).end('<p>Room number?');
    },
    {
      onBilledRequestEnd() {
        billed += 1;
      },
    },
  );
  for (page of [
    { status: 200, headers: { 'content-type': 'text/html; charset=utf-8' } },
    { status: 302, headers: { location: 'http://wifi.test/sign-in' } },
    { status: 403, headers: { 'content-type': 'text/html' } },
  ]) {
    const response = await send('POST /v1/messages', { body: '{}' });
    assert.equal(response.headers.get('x-zavro-error-code'), 'gateway_unreachable');
    assert.match(await response.text(), new RegExp(`HTTP ${page.status}.*Check your network`));
  }
  assert.equal(billed, 0);
});

test('repeats a model request after a sleep of the computer, but no call of a tool', async (t) => {
  const used = new Set<unknown>();
  const { received, send } = await start(t, ({ socket }, response) => {
    // The server has closed each idle connection by the time it is used again.
    if (used.has(socket)) socket.destroy();
    else response.end();
    used.add(socket);
  });
  for (const [route, status] of [
    ['POST /v1/messages', 200],
    ['POST /v1/messages', 200],
    ['POST /v1/tools/search', 200],
    ['POST /v1/tools/search', 502],
  ] as const) {
    const response = await send(route, { body: '{}' });
    assert.equal(response.status, status, route);
    await response.text();
  }
  // The gateway bills each id once.
  const [first, second, repeated] = received.map(({ headers }) => headers['x-request-id']);
  assert.ok(first && second && first !== second);
  assert.equal(repeated, second);
});

test('renews a token that the gateway refuses, and sends the request once more', async (t) => {
  let valid = 'renewed 1';
  let renewals = 0;
  const { broker, received, send } = await start(
    t,
    ({ headers }, response) => {
      const taken = headers.authorization === `Bearer ${valid}`;
      response.writeHead(taken ? 200 : 401).end('{"data":[{"id":"one"}]}');
    },
    { refreshAccessToken: async () => `renewed ${++renewals}` },
  );
  assert.equal((await send('POST /v1/messages', { body: 'Hello' })).status, 200);
  assert.deepEqual(
    received.map(({ body }) => String(body)),
    ['Hello', 'Hello'],
  );
  valid = 'renewed 2';
  assert.equal((await broker.refreshModelCatalog()).length, 1);
  valid = 'none';
  assert.equal((await send('GET /v1/models')).status, 401);
  assert.deepEqual([renewals, received.length], [3, 6]);
});

test('explains errors of the gateway where the user reads them, and only there', async (t) => {
  let failure: readonly [status: number, body: string] = [200, ''];
  const { send, log } = await start(t, (_, response) => {
    response.writeHead(failure[0], { 'content-type': 'text/odd', 'retry-after': '9' });
    response.end(failure[1]);
  });
  const error = (code: string) => JSON.stringify({ error: { code } });
  const cases: readonly (readonly [
    status: number,
    body: string,
    code: string | null,
    expected: RegExp,
  ])[] = [
    [
      502,
      error('upstream_unavailable'),
      'upstream_unavailable',
      /^The model service behind AI Gateway did not respond properly \(upstream_unavailable\)/,
    ],
    [
      504,
      error('upstream_stream_interrupted'),
      'upstream_stream_interrupted',
      /^The model service/,
    ],
    [502, error('upstream_key_rejected'), 'upstream_key_rejected', /nothing was charged/],
    [503, error('policy_snapshot_expired'), 'policy_snapshot_expired', /never reached a model/],
    [503, '<h1>Sorry</h1>', 'http_503', /^AI Gateway is not available right now \(HTTP 503\)/],
    [502, error('Not A Code'), 'http_502', /\(HTTP 502\)/],
    [429, error('rate_limit_exceeded'), 'rate_limit_exceeded', /^Too many requests/],
    [429, error('quota_exceeded'), null, /^{"error"/],
    [500, error('upstream_error'), null, /^{"error"/],
  ];
  const spoken = [
    'POST /v1/chat/completions',
    'POST /v1/messages',
    'POST /v1/me/charges',
    'GET /v1/models',
  ];
  const raw = ['POST /v1/tools/search', 'POST /v1/tools/tts', 'GET /v1/me/usage/breakdown'];
  for (const [status, body, code, expected] of cases) {
    failure = [status, body];
    for (const route of [...spoken, ...raw]) {
      const response = await send(route);
      const text = await response.text();
      assert.deepEqual([response.status, response.headers.get('retry-after')], [status, '9']);
      const own = code !== null && spoken.includes(route);
      assert.equal(response.headers.get('x-zavro-error-code'), own ? code : null, route);
      assert.equal(
        response.headers.get('content-type'),
        own ? 'text/plain; charset=utf-8' : 'text/odd',
      );
      if (own) assert.match(text, expected);
      else assert.equal(text, body);
    }
  }
  assert.match(
    log[1] ?? '',
    /^\[broker\] POST \/v1\/chat\/completions 502 \(upstream_unavailable\) in \d+ms$/,
  );
});

test('responds although the gateway changes the protocol', async (t) => {
  const { send } = await start(t, (_, response) => {
    response.writeHead(101, { connection: 'upgrade', upgrade: 'other' }).end();
  });
  const response = await send('POST /v1/messages');
  assert.equal(response.headers.get('x-zavro-error-code'), 'gateway_unreachable');
});

test('explains an endless error response without reading all of it', async (t) => {
  const left = Promise.withResolvers<void>();
  const { send } = await start(t, (_, response) => {
    response.on('close', left.resolve);
    response.on('drain', () => response.write(Buffer.alloc(1_000_000)));
    response.writeHead(502).write(Buffer.alloc(1_000_000));
  });
  const response = await send('POST /v1/messages');
  assert.match(await response.text(), /^AI Gateway is not available right now/);
  await left.promise;
});

test('explains an error whose reason never arrives', async (t) => {
  const { send } = await start(t, (_, response) => response.writeHead(503).flushHeaders());
  const timers = t.mock.method(globalThis, 'setTimeout');
  const sent = send('POST /v1/messages');
  const timer = await until('the relay to wait for the reason', () =>
    timers.mock.calls.find(({ arguments: [, milliseconds] }) => milliseconds === 10_000),
  );
  timer.arguments[0]();
  assert.equal((await sent).headers.get('x-zavro-error-code'), 'http_503');
});

test('streams events one by one, and closes the stream with the caller', async (t) => {
  const asked = Promise.withResolvers<ServerResponse>();
  const { send, log } = await start(t, (_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
    asked.resolve(response);
  });
  const id = '0b0e8d2c-1111-4222-8333-444455556666';
  const response = await send('POST /v1/messages', { headers: { 'x-zavro-recognition-id': id } });
  assert.equal(response.headers.get('cache-control'), 'no-store');
  const gateway = await asked.promise;
  const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
  for (const event of ['data: 1\n\n', 'data: 二\n\n', 'data: 3\n\n']) {
    gateway.write(event);
    assert.equal((await reader?.read())?.value, event);
  }
  const closed = once(gateway, 'close');
  await reader?.cancel();
  await closed;
  assert.equal(gateway.writableEnded, false);
  assert.deepEqual(
    log.slice(1).map((line) => line.replace(/\d+ms/, '')),
    [
      `[broker] POST /v1/messages started recognitionId=${id}`,
      `[broker] POST /v1/messages cancelled by caller in  recognitionId=${id}`,
    ],
  );
});

test('keeps a response through a short network outage', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const { received, send } = await start(t, (_, response) => response.writeHead(200).write('a'));
  const response = await send('POST /v1/messages');
  const port = Number(String(received[0]?.headers.host).split(':')[1]);
  const to = port.toString(16).toUpperCase().padStart(4, '0');
  // Time until the system's next keep-alive probe, in hundredths of a second.
  const timer = new RegExp(`:${to} 01 \\w+:\\w+ 02:(\\w+)`);
  const [, left = ''] = timer.exec(readFileSync('/proc/net/tcp', 'utf8')) ?? [];
  assert.ok(Number.parseInt(left, 16) > 1500, left);
  await response.body?.cancel();
});

test('never passes half a response off as the whole', async (t) => {
  const logged = Promise.withResolvers<string>();
  const { send } = await start(
    t,
    (_, response) => response.write('{"text":"The first ha', () => response.destroy()),
    { log: (line) => line.includes('ended') && logged.resolve(line) },
  );
  const response = await send('POST /v1/tools/asr');
  await assert.rejects(response.text());
  assert.match(await logged.promise, /stream ended early \(ECONNRESET\)$/);
});

test('reads no further while the caller does not, and lets the caller leave', async (t) => {
  const MIB = 1024 * 1024;
  const asked = Promise.withResolvers<ServerResponse>();
  let sent = 0;
  const { send } = await start(t, (_, response) => {
    asked.resolve(response);
    const fill = () => {
      do sent += MIB;
      while (response.write(Buffer.alloc(MIB)));
    };
    response.on('drain', fill);
    fill();
  });
  const response = await send('POST /v1/tools/fetch');
  const gateway = await asked.promise;
  for (let before = -1; before !== sent; await setTimeout(100)) before = sent;
  assert.ok(sent < 64 * MIB);
  const closed = once(gateway, 'close');
  await response.body?.cancel();
  await closed;
});

test('starts once, on another port if necessary, and ends running requests with the session', async (t) => {
  const asked = Promise.withResolvers<void>();
  const { broker, send } = await start(t, () => asked.resolve());
  const { info } = broker;
  assert.equal(await broker.start(), info);
  const other = await start(t, () => {}, { preferredPort: info?.port ?? 0 });
  assert.notEqual(other.broker.info?.port, info?.port);
  assert.match(
    other.log[0] ?? '',
    /^\[broker\] preferred port \d+ is unavailable; listening on \d+/,
  );

  const waiting = assert.rejects(send('POST /v1/messages'));
  await asked.promise;
  broker.renewLocalToken();
  await waiting;
  assert.equal((await send('POST /v1/messages')).status, 401);
  await broker.stop();
  assert.equal(broker.info, undefined);
  const [first, second] = await Promise.all([broker.start(), broker.start()]);
  assert.equal(first, second);
  assert.notEqual(first.localToken, info?.localToken);
});
