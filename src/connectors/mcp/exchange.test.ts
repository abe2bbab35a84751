import assert from 'node:assert/strict';
import type { RequestListener, ServerResponse } from 'node:http';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import * as zlib from 'node:zlib';
import { serveForTest } from '../../../peers/common/listen.ts';
import { boundedMcpFetch, type McpExchange } from './exchange.ts';
import { createResponseReader, isResponseTo } from './json-rpc.ts';
import { networkErrorCodes } from './request-trace.ts';

const RESULT = '{"jsonrpc":"2.0","id":7,"result":{"text":"二"}}';
const NOTIFICATION = '{"jsonrpc":"2.0","method":"notifications/message"}';

/** Starts a server. `send` sends it a request with the id 7, which is traced in `log`. */
async function start(t: TestContext, listener: RequestListener) {
  const { origin, server } = await serveForTest(t, listener);
  const log: Readonly<Record<string, unknown>>[] = [];
  const send = (changes: Partial<McpExchange> = {}) =>
    boundedMcpFetch({
      url: `${origin}/secret/mcp?key=secret`,
      method: 'POST',
      headers: { authorization: 'Bearer secret' },
      body: '{"word":"一"}',
      redirects: 'same-origin',
      timeoutMs: 60_000,
      rpcId: 7,
      diagnostics: { log: (line) => log.push(JSON.parse(line)), operation: 'tools/list' },
      ...changes,
    });
  return { origin, server, log, send };
}

test('returns the whole response with any status, and logs no secret', async (t) => {
  const { origin, log, send } = await start(t, (request, response) => {
    const headers = {
      'www-authenticate': 'Bearer x',
      'mcp-session-id': 's',
      'content-type': 'a/b',
    };
    request.pipe(response.writeHead(401, headers));
  });
  assert.deepEqual(await send(), {
    kind: 'answered',
    status: 401,
    body: '{"word":"一"}',
    message: { word: '一' },
    sessionId: 's',
    wwwAuthenticate: 'Bearer x',
  });
  const [begun, ended] = log;
  assert.deepEqual(begun, {
    event: 'http.request',
    requestId: begun?.requestId,
    target: origin,
    operation: 'tools/list',
    rpcId: 7,
    phase: 'start',
  });
  assert.deepEqual(
    { ...ended, elapsedMs: 0, headersMs: 0, firstByteMs: 0, bodyEndMs: 0 },
    {
      ...begun,
      phase: 'end',
      outcome: 'answered',
      elapsedMs: 0,
      headersMs: 0,
      firstByteMs: 0,
      rpcResultMs: null,
      bodyEndMs: 0,
      bytes: 14,
      status: 401,
      contentType: 'other',
      errorCodes: [],
    },
  );
});

test('finds the result in an event stream that arrives in parts or never ends', async (t) => {
  const events = Buffer.from(
    `event: message\r\ndata: ${RESULT}\r\n\r\ndata: ${NOTIFICATION}\r\n\r\n`,
  );
  const inCharacter = events.indexOf('二') + 1;
  const inSeparator = events.indexOf('\r\n\r\n') + 1;
  let ends = true;
  const { log, send } = await start(t, async (_, response) => {
    response.writeHead(200, { 'content-type': 'Text/Event-Stream; charset=utf-8' });
    let from = 0;
    for (const to of [inCharacter, inSeparator, events.length]) {
      response.write(events.subarray(from, to));
      from = to;
      await setTimeout(20);
    }
    if (ends) response.end();
  });
  for (ends of [true, false]) {
    const outcome = await send();
    assert.ok(outcome.kind === 'answered');
    assert.deepEqual([outcome.body, outcome.message], [String(events), JSON.parse(RESULT)]);
    assert.equal(typeof log.at(-1)?.rpcResultMs, 'number');
  }
});

test('resumes an event stream that ended before the result', async (t) => {
  const requests: unknown[] = [];
  let breakOff: (response: ServerResponse) => unknown = (response) => response.end();
  const { send } = await start(t, (request, response) => {
    requests.push([request.method, request.headers['last-event-id']]);
    if (request.method === 'POST') {
      response.write(`id: 1\ndata: \n\nid: 2\ndata: ${NOTIFICATION}\n\nid: 3\ndata: {"jso`);
      setImmediate(breakOff, response);
    } else response.write(`id: 3\ndata: ${RESULT}\n\n`);
  });
  for (breakOff of [breakOff, (response: ServerResponse) => response.destroy()]) {
    const outcome = await send();
    assert.deepEqual(outcome.kind === 'answered' && outcome.message, JSON.parse(RESULT));
    assert.deepEqual(requests.splice(0), [
      ['POST', undefined],
      ['GET', '2'],
    ]);
  }
});

test('resumes an event stream after the time that the server asks for', () => {
  for (const [field, waitMs] of [
    ['', 1000],
    ['retry: 300\n', 300],
    ['retry: 0\n', 100],
  ] as const) {
    const reader = createResponseReader(7);
    reader.read(`${field}id: 1\ndata: \n\n`);
    assert.deepEqual(reader.resumePoint(), { lastEventId: '1', waitMs });
  }
});

test('says that a call was not sent only if there was no connection', async (t) => {
  const silent = await start(t, () => {});
  // Without this listener, the server would refuse the attempt to encrypt the connection.
  silent.server.on('clientError', () => {});
  const encrypted = silent.origin.replace('http:', 'https:');
  const timeoutMs = 300;
  assert.deepEqual(await silent.send({ timeoutMs }), { kind: 'timeout', notConnected: false });
  assert.deepEqual(await silent.send({ timeoutMs, url: encrypted }), {
    kind: 'timeout',
    notConnected: true,
  });

  const { server, send } = await start(t, (_, response) => {
    response.write('id: 1\ndata: \n\n');
    server.close();
    setImmediate(() => response.destroy());
  });
  const outcome = await send();
  assert.ok(outcome.kind === 'network-error' && !outcome.notConnected);
  assert.match(outcome.message, /\[ECONNREFUSED\]$/);
});

const TOO_LONG = {
  kind: 'network-error',
  message: 'The response is too long.',
  notConnected: false,
};

test('decompresses responses, and limits their decompressed size', async (t) => {
  let packed: readonly [encoding: string, body: Uint8Array] = ['', Buffer.from('')];
  const { send } = await start(t, (_, response) => {
    const [encoding, body] = packed;
    response.writeHead(200, { 'content-encoding': encoding }).end(body);
  });
  const packers = {
    gzip: zlib.gzipSync,
    deflate: zlib.deflateSync,
    br: zlib.brotliCompressSync,
    zstd: zlib.zstdCompressSync,
  };
  for (const [encoding, pack] of Object.entries(packers)) {
    for (const body of [RESULT, `data: ${RESULT}\n\n`]) {
      packed = [encoding, pack(body)];
      const outcome = await send();
      assert.deepEqual(
        outcome.kind === 'answered' && outcome.message,
        JSON.parse(RESULT),
        encoding,
      );
    }
    packed = [encoding, Buffer.from('')];
    assert.equal((await send()).kind, 'answered', encoding);
    packed = [encoding, pack(Buffer.alloc(2 ** 20))];
    assert.deepEqual(await send({ maxBytes: 2 ** 19 }), TOO_LONG, encoding);
  }
});

test('follows redirects only on the same server, and repeats the request there', async (t) => {
  const stranger = await serveForTest(t, (_, response) => response.end('taken'));
  const { origin, send } = await start(t, (request, response) => {
    const leadsTo = new Map([
      ['/mcp', '/mcp/'],
      ['/away', stranger.origin],
      ['/round', '/round'],
    ]).get(request.url ?? '');
    if (leadsTo) response.writeHead(307, { location: leadsTo }).end();
    else request.pipe(response);
  });
  const cases: readonly (readonly [path: string, McpExchange['redirects'], status: number])[] = [
    ['/mcp', 'same-origin', 200],
    ['/mcp', 'none', 307],
    ['/away', 'same-origin', 307],
    ['/round', 'same-origin', 307],
  ];
  for (const [path, redirects, status] of cases) {
    const outcome = await send({ url: `${origin}${path}`, redirects });
    assert.ok(outcome.kind === 'answered');
    assert.deepEqual(
      [outcome.status, outcome.body],
      [status, status === 200 ? '{"word":"一"}' : ''],
    );
  }
});

test('reports an unreachable server, and a response that is too large, as network errors', async (t) => {
  const { send } = await start(t, (_, response) => {
    const fill = () => {
      while (response.write(Buffer.alloc(1_000_000)));
    };
    response.on('drain', fill);
    fill();
  });
  assert.deepEqual(await send(), TOO_LONG);
  const unreachable = await send({ url: 'http://127.0.0.1:1/mcp' });
  assert.ok(unreachable.kind === 'network-error' && unreachable.notConnected);
  assert.match(unreachable.message, /\[ECONNREFUSED\]$/);
  assert.equal((await send({ url: 'no address' })).kind, 'network-error');

  const failure = new Error('all failed', {
    cause: new AggregateError([{ code: 'ETIMEDOUT' }, { code: 'lower' }, { code: 'X' }]),
  });
  Object.assign(failure, { code: 'EFIRST', errors: [failure] });
  assert.deepEqual(networkErrorCodes(failure), ['EFIRST', 'ETIMEDOUT']);
});

test('closes an idle connection before a server does', async (t) => {
  const closed = Promise.withResolvers<void>();
  const { send } = await start(t, (request, response) => {
    request.socket.on('close', closed.resolve);
    request.pipe(response);
  });
  await send();
  const began = performance.now();
  await closed.promise;
  // The test server would close it after five seconds.
  assert.ok(performance.now() - began < 3000);
});

test('finds the response to the request among other messages', () => {
  const other = RESULT.replace('7', '8');
  const cases: readonly (readonly [body: string, message: string | null])[] = [
    [RESULT, RESULT],
    [`data: ${RESULT}\n\ndata:${NOTIFICATION}\n\n`, RESULT],
    [`data:${NOTIFICATION}\r\rdata: ${other}`, other],
    [`: hello\r\nid: 1\r\ndata: {"jsonrpc":"2.0",\r\ndata: "id":7,"result":{"text":"二"}}`, RESULT],
    [`data: ${other}\n\ndata: done\n\n`, null],
    [`[${RESULT}]`, null],
    ['', null],
  ];
  for (const [body, message] of cases) {
    // The result must not depend on how the network splits the body.
    for (const parts of [[body], [...body], body.split(/(?<=\r)/)]) {
      const reader = createResponseReader(7);
      for (const part of parts) reader.read(part);
      assert.deepEqual(reader.end(body), message && JSON.parse(message), body);
    }
  }
  assert.equal(isResponseTo({ jsonrpc: '2.0', id: 7, method: 'ping' }, 7), false);
});
