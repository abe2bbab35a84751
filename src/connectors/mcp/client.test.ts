import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingHttpHeaders } from 'node:http';
import { json } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { serveForTest } from '../../../peers/common/listen.ts';
import { until } from '../../../tests/support/until.ts';
import { createMcpClient } from './client.ts';
import { resourceMetadataFromChallenge } from './initialize.ts';

function clientOf(mcpEndpointUrl: string, requestTimeoutMs = 2000) {
  const client = { connectorId: 'c', mcpEndpointUrl, clientName: 'Orvane', log: () => {} };
  return createMcpClient({ ...client, requestTimeoutMs });
}

test('uses one session with a server, and opens a new one if the server has forgotten it', async (t) => {
  const sessions = new Map<unknown, StreamableHTTPServerTransport>();
  const open = async () => {
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: (id) => void sessions.set(id, transport),
    });
    const server = new McpServer({ name: 'official', version: '1' });
    server.registerTool('greet', {}, () => ({ content: [{ type: 'text', text: '你好' }] }));
    // With exactOptionalPropertyTypes, the SDK's own types don't match.
    await server.connect(transport as Parameters<typeof server.connect>[0]);
    return transport;
  };
  let unknownSession = 404;
  const { origin } = await serveForTest(t, async (request, response) => {
    const id = request.headers['mcp-session-id'];
    const transport = id === undefined ? await open() : sessions.get(id);
    if (transport) await transport.handleRequest(request, response);
    else response.writeHead(unknownSession).end();
  });

  const client = clientOf(`${origin}/mcp`);
  const greet = () => client.sessionCall('tools/call', { name: 'greet' }, undefined);
  const greeting = { content: [{ type: 'text', text: '你好' }] };
  for (const outcome of await Promise.all([greet(), greet()])) {
    assert.deepEqual(outcome.kind === 'ok' && outcome.result, greeting);
  }
  assert.equal(sessions.size, 1);
  for (const status of [404, 400]) {
    unknownSession = status;
    sessions.clear();
    assert.equal((await greet()).kind, 'ok');
  }
  const probe = await client.probeUpstream();
  assert.ok(probe.kind === 'anonymous' && sessions.has(probe.session.id));
});

test('cancels a call at the server when it times out, and when the agent has given it up', async (t) => {
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: randomUUID });
  const server = new McpServer({ name: 'official', version: '1' });
  let running = 0;
  server.registerTool('book', {}, async ({ signal }) => {
    running += 1;
    await once(signal, 'abort');
    running -= 1;
    return { content: [] };
  });
  await server.connect(transport as Parameters<typeof server.connect>[0]);
  const { origin } = await serveForTest(t, (request, response) =>
    transport.handleRequest(request, response),
  );

  const client = clientOf(`${origin}/mcp`, 300);
  const givenUp = new AbortController();
  const book = (signal?: AbortSignal) =>
    client.sessionCall('tools/call', { name: 'book' }, undefined, signal);
  const late = await book();
  assert.ok(late.kind === 'timeout' && late.mayHaveTakenEffect);
  await until('the end of the late call', () => running === 0);

  const call = book(givenUp.signal);
  await until('the call', () => running === 1);
  givenUp.abort();
  assert.equal((await call).kind, 'cancelled');
  await until('the end of the call', () => running === 0);
  assert.equal((await book(givenUp.signal)).kind, 'cancelled');
  assert.equal(running, 0);
});

interface Reply {
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** Members of the JSON-RPC message. The request's id is added. */
  readonly message?: Readonly<Record<string, unknown>>;
  readonly body?: string;
}

/** Starts a server that responds with the result of `server.reply`. */
async function start(t: TestContext) {
  const server = {
    reply: (_method: string, _headers: IncomingHttpHeaders): Reply | Promise<Reply> => ({}),
    requests: [] as { readonly method: string; readonly headers: IncomingHttpHeaders }[],
  };
  const { origin } = await serveForTest(t, async (request, response) => {
    const { method, id } = Object(await json(request));
    server.requests.push({ method, headers: request.headers });
    const reply = await server.reply(method, request.headers);
    const { status = 200, headers = {}, message, body } = reply;
    response.writeHead(status, headers);
    response.end(message ? JSON.stringify({ jsonrpc: '2.0', id, ...message }) : body);
  });
  return { server, client: clientOf(`${origin}/mcp`) };
}

const initialized = (protocolVersion: unknown): Reply => ({
  message: { result: { protocolVersion } },
});

test('recognizes from the first response what a server needs', async (t) => {
  const { server, client } = await start(t);
  const metadata = 'https://notes.example/meta';
  const cases: readonly (readonly [expected: string, reply: Reply])[] = [
    ['anonymous', initialized('2025-03-26')],
    ['unsupported_protocol', initialized('2024-11-05')],
    ['unsupported_protocol', initialized({ toString: 1 })],
    ['unsupported_protocol', { status: 405, body: 'Method not allowed' }],
    ['unsupported_protocol', { status: 400, message: { error: { code: -32022 } } }],
    ['unavailable', { status: 405, message: { error: {} } }],
    ['unavailable', { status: 500 }],
    ['unavailable', { body: '<html>' }],
    ['unavailable', { message: { error: { message: 'no' } } }],
    ['auth_required', { status: 401 }],
  ];
  for (const [expected, reply] of cases) {
    server.reply = () => reply;
    assert.equal((await client.probeUpstream()).kind, expected, JSON.stringify(reply));
  }

  const challenges: readonly (readonly [challenge: string, url: string | undefined])[] = [
    [`Bearer error="x", Resource_Metadata = "${metadata}"`, metadata],
    [`Bearer resource_metadata=${metadata}, scope="a"`, metadata],
    ['Bearer resource_metadata="file:///etc/passwd"', undefined],
    ['Bearer resource_metadata=""', undefined],
    ['Bearer', undefined],
  ];
  for (const [challenge, url] of challenges) {
    assert.equal(resourceMetadataFromChallenge(challenge), url, challenge);
  }
});

test('sends the negotiated version, and returns an outcome for each response', async (t) => {
  const { server, client } = await start(t);
  const call = () => client.sessionCall('tools/list', {}, 'token');
  server.reply = () => initialized('2024-11-05');
  assert.deepEqual(await call(), { kind: 'http_error', message: '此服务使用的协议版本不受支持' });

  let answer: Reply = { status: 404 };
  server.reply = (method) => (method === 'initialize' ? initialized('2025-06-18') : answer);
  server.requests.length = 0;
  const cases: readonly (readonly [reply: Reply, outcome: Readonly<Record<string, unknown>>])[] = [
    // The server has given no session id, so it cannot have forgotten the session.
    [answer, { kind: 'http_error', status: 404, message: 'Upstream answered 404' }],
    [{ status: 401 }, { kind: 'unauthorized', resourceMetadataUrl: undefined }],
    [
      { body: '[]' },
      {
        kind: 'http_error',
        message: 'Upstream returned a non-JSON 2xx body',
        mayHaveTakenEffect: true,
      },
    ],
    [{ status: 503 }, { kind: 'http_error', status: 503, message: 'Upstream answered 503' }],
    [{ message: { error: { message: 'no' } } }, { kind: 'rpc_error', message: 'no' }],
    [
      { status: 429, message: { error: { message: 'slow' } } },
      { kind: 'rpc_error', message: 'slow' },
    ],
    [
      { status: 400, message: { id: null, error: { message: 'no session' } } },
      { kind: 'http_error', status: 400, message: 'Upstream answered 400' },
    ],
    [{ message: { result: 7 } }, { kind: 'ok', result: 7, sessionId: undefined }],
  ];
  for (const [reply, outcome] of cases) {
    answer = reply;
    assert.deepEqual(await call(), outcome);
  }
  const [first, ...others] = server.requests;
  assert.equal(first?.headers['mcp-protocol-version'], undefined);
  for (const { method, headers } of others) {
    assert.notEqual(method, 'initialize');
    assert.deepEqual(
      [headers['mcp-protocol-version'], headers.authorization],
      ['2025-06-18', 'Bearer token'],
    );
  }
});

test('sends requests only after the server was told that the session is ready', async (t) => {
  const { server, client } = await start(t);
  let begun = false;
  let confirmed: () => Promise<unknown> = async () => {
    await setTimeout(50);
    begun = true;
  };
  server.reply = async (method) => {
    if (method === 'initialize') return initialized('2025-11-25');
    if (method === 'notifications/initialized') await confirmed();
    return begun ? { message: { result: {} } } : { status: 503 };
  };
  const list = async () => (await client.sessionCall('tools/list', {}, undefined)).kind;
  assert.deepEqual(await Promise.all([list(), list()]), ['ok', 'ok']);

  begun = false;
  const probe = await client.probeUpstream();
  assert.ok(probe.kind === 'anonymous');
  client.adoptSession(probe.session);
  assert.equal(await list(), 'ok');

  confirmed = () => new Promise(() => {});
  client.dropSession();
  assert.equal(await list(), 'ok');
});

test('does not use a session for later calls that was dropped while it opened', async (t) => {
  const { server, client } = await start(t);
  server.reply = (method, { authorization }) =>
    method === 'initialize'
      ? { ...initialized('2025-11-25'), headers: { 'mcp-session-id': `of ${authorization}` } }
      : { message: { result: {} } };
  const early = client.sessionCall('tools/list', {}, 'former');
  client.dropSession();
  await client.sessionCall('tools/list', {}, 'new');
  await early;
  await client.sessionCall('tools/call', {}, 'new');
  const calls = server.requests.filter(({ method }) => method.startsWith('tools'));
  assert.equal(calls.length, 3);
  for (const { headers } of calls) {
    assert.equal(headers['mcp-session-id'], `of ${headers.authorization}`);
  }
});
