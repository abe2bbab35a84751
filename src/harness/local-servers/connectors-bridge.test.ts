import assert from 'node:assert/strict';
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js';
import { freePort } from '../../../peers/common/listen.ts';
import { createHarnessControl, readLaunches } from '../../../peers/harness/control.ts';
import { until } from '../../../tests/support/until.ts';
import { serverVariables } from '../services.ts';
import { type ConnectorsBridgeOptions, createConnectorsBridge } from './connectors-bridge.ts';

const ROOT = join(import.meta.dirname, '../../..');
const ECHO = { name: 'echo', description: 'Says it again', inputSchema: { type: 'object' } };

/** Starts a bridge with one tool, which returns its own call. */
async function start(t: TestContext, options: Partial<ConnectorsBridgeOptions> = {}) {
  const log: string[] = [];
  const bridge = createConnectorsBridge({
    onToolCall: async (name, values, { meta }) => ({
      content: [{ type: 'text', text: JSON.stringify([name, values, meta]) }],
      isError: false,
    }),
    logger: (line) => log.push(line),
    ...options,
  });
  bridge.setTools([ECHO]);
  const { url } = await bridge.start();
  t.after(bridge.stop);

  const post = (body: unknown, init: RequestInit = {}) =>
    fetch(url, {
      method: 'POST',
      body: typeof body === 'string' ? body : JSON.stringify(body),
      ...init,
    });
  return { bridge, url, log, post };
}

test('lets an official client list tools, call them, and learn when they change', async (t) => {
  const { bridge, url } = await start(t, { serverName: 'chrome' });
  const client = new Client({ name: 'test', version: '1' });
  const changed = Promise.withResolvers<void>();
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => changed.resolve());
  await client.connect(new StreamableHTTPClientTransport(new URL(url)));
  t.after(() => client.close());
  assert.deepEqual(client.getServerVersion(), { name: 'chrome', version: '0.1.0' });
  assert.deepEqual((await client.listTools()).tools, [ECHO]);

  const call = { name: 'echo', arguments: { say: '你好' }, _meta: { turn: 3 } };
  assert.deepEqual((await client.callTool(call)).content, [
    { type: 'text', text: '["echo",{"say":"你好"},{"turn":3}]' },
  ]);

  await until('the stream', () => bridge.activeStreamCount > 0);
  bridge.setTools([ECHO]);
  await changed.promise;
  bridge.setTools([]);
  assert.deepEqual((await client.listTools()).tools, []);
  await assert.rejects(client.callTool(call), /Unknown tool: echo/);
});

test('sends data regularly while a tool call takes long', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const called = Promise.withResolvers<void>();
  const done = Promise.withResolvers<void>();
  const { post } = await start(t, {
    async onToolCall() {
      called.resolve();
      await done.promise;
      return { content: [], isError: false };
    },
  });
  const call = post({ id: 1, method: 'tools/call', params: { name: 'echo' } });
  await called.promise;
  t.mock.timers.tick(30_000);
  const response = await call;
  t.mock.timers.tick(30_000);
  done.resolve();
  const text = await response.text();
  assert.match(text, /^ {2}\{/);
  assert.deepEqual(JSON.parse(text).result, { content: [], isError: false });
});

test('offers its tools to the harness, which also learns of changes', {
  timeout: 60_000,
}, async (t) => {
  const { bridge } = await start(t);
  const { port = 0, bridgeToken = '' } = bridge.info ?? {};
  const home = mkdtempSync(join(tmpdir(), 'orvane-harness-'));
  const program = join(ROOT, 'peers/harness/bin/ravk.js');
  const harness = spawn(process.execPath, [program, '--port', `${await freePort()}`], {
    env: {
      ...process.env,
      ...serverVariables({ connectorsBridge: { port, token: bridgeToken } }),
      RAVK_HOME: home,
      STANDIN_SCENARIO: 'record',
    },
  });
  t.after(async () => {
    harness.kill();
    await once(harness, 'exit');
    rmSync(home, { recursive: true });
  });
  await once(harness.stdout, 'data');
  const [launch] = readLaunches(home);
  assert.ok(launch);
  const agent = createHarnessControl(launch);

  assert.deepEqual(await agent.toolNames('CONNECTORS_BRIDGE'), ['echo']);
  const call = { server: 'CONNECTORS_BRIDGE', name: 'echo', values: { a: 1 } } as const;
  assert.deepEqual(await agent.callTool(call), {
    content: [{ type: 'text', text: '["echo",{"a":1},null]' }],
    isError: false,
  });
  await until('the stream', () => bridge.activeStreamCount > 0);
  bridge.setTools([ECHO, { ...ECHO, name: 'look' }]);
  while ((await agent.toolNames('CONNECTORS_BRIDGE')).length < 2);
});

// Two more scenarios of the suite concern such a server, but this one differs on purpose: it has no
// "ping", and web pages are kept out by the secret in its path, not by the headers "origin" and
// "host".
test('passes the official conformance suite for servers that only have tools', async (t) => {
  const words = { type: 'text', text: 'words' };
  const image = { type: 'image', data: 'AAAA', mimeType: 'image/png' };
  const file = { uri: 'test://a', mimeType: 'text/plain', text: 'words' };
  const resource = { type: 'resource', resource: file };
  const results = new Map<string, readonly unknown[]>([
    ['test_simple_text', [words]],
    ['test_image_content', [image]],
    ['test_audio_content', [{ type: 'audio', data: 'AAAA', mimeType: 'audio/wav' }]],
    ['test_embedded_resource', [resource]],
    ['test_multiple_content_types', [words, image, resource]],
  ]);
  const { bridge, url } = await start(t, {
    async onToolCall(name) {
      const content = results.get(name);
      if (!content) throw new Error('It does not work.');
      return { content, isError: false };
    },
  });
  const schema = {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    type: 'object',
    $defs: { address: { type: 'object', properties: { city: { type: 'string' } } } },
    properties: { address: { $ref: '#/$defs/address' } },
    additionalProperties: false,
  };
  bridge.setTools(
    [...results.keys(), 'test_error_handling', 'json_schema_2020_12_tool'].map((name) => ({
      name,
      description: name,
      inputSchema: schema,
    })),
  );

  const suite = join(ROOT, 'node_modules/@modelcontextprotocol/conformance/dist/index.js');
  const { stdout } = execFile(process.execPath, [suite, 'server', '--url', url, '--suite', 'all']);
  assert.ok(stdout);
  const passed = (await text(stdout)).matchAll(/^✓ ([\w-]+): [1-9]\d* passed, 0 failed$/gm);
  assert.deepEqual(
    Array.from(passed, ([, scenario]) => scenario),
    [
      'server-initialize',
      'tools-list',
      'tools-call-simple-text',
      'tools-call-image',
      'tools-call-audio',
      'tools-call-embedded-resource',
      'tools-call-mixed-content',
      'tools-call-error',
      'json-schema-2020-12',
    ],
  );
});

test('responds to every message, but not without the secret', async (t) => {
  const { url, post } = await start(t);
  const wrong = url.replace(/.\/mcp$/, '~/mcp');
  for (const [address, method, status, text] of [
    [wrong, 'POST', 404, 'Not found.'],
    [`${url}/`, 'POST', 404, 'Not found.'],
    [new URL('/mcp', url), 'GET', 404, 'Not found.'],
    [url, 'DELETE', 405, 'Method not allowed.'],
  ] as const) {
    const response = await fetch(address, { method });
    assert.deepEqual([response.status, await response.text()], [status, text]);
    assert.equal(response.headers.get('allow'), status === 405 ? 'GET, POST' : null);
  }

  const result = (values: unknown) => ({
    content: [{ type: 'text', text: JSON.stringify(['echo', values, null]) }],
    isError: false,
  });
  const list = { method: 'tools/list', id: null };
  const call = (params: unknown) => ({ id: 1, method: 'tools/call', params });
  for (const [body, status, expected] of [
    ['', 400, 'Invalid JSON-RPC message.'],
    ['{', 400, 'Invalid JSON.'],
    ['[]', 400, 'Invalid JSON-RPC message.'],
    [{ id: 1, result: {} }, 400, 'Invalid JSON-RPC message.'],
    [{ method: 'notifications/cancelled', params: { requestId: 1 } }, 202, ''],
    [[list, call({ name: 'echo' })], 200, { id: null, result: { tools: [ECHO] } }],
    [{ ...list, id: 'a', method: 'ping' }, 200, -32601],
    [call(undefined), 200, -32602],
    [call({ name: 'echo', arguments: [1] }), 200, { id: 1, result: result({}) }],
    [call({ name: 'echo', arguments: { a: 1 } }), 200, { id: 1, result: result({ a: 1 }) }],
  ] as const) {
    const response = await post(body);
    assert.equal(response.status, status);
    const responseText = await response.text();
    if (typeof expected === 'string') assert.equal(responseText, expected);
    else if (typeof expected === 'number')
      assert.equal(JSON.parse(responseText).error.code, expected);
    else assert.deepEqual(JSON.parse(responseText), { jsonrpc: '2.0', ...expected });
  }
  const again = await post(list, { headers: { origin: 'https://example.org' } });
  assert.equal(again.status, 200);
});

test('refuses an endless body, and closes the connection', async (t) => {
  const { url } = await start(t);
  const { port, pathname } = new URL(url);
  const socket = connect(Number(port), '127.0.0.1');
  socket.write(`POST ${pathname} HTTP/1.1\r\nhost: a\r\ntransfer-encoding: chunked\r\n\r\n`);
  const MIB = 1024 * 1024;
  const sending = setInterval(() => {
    socket.write(`${MIB.toString(16)}\r\n`);
    socket.write(Buffer.alloc(MIB, ' '));
    socket.write('\r\n');
  }, 5);
  t.after(() => clearInterval(sending));
  socket.on('error', () => {});
  let response = '';
  socket.on('data', (piece) => {
    response += piece;
  });
  await new Promise((closed) => socket.on('close', closed));
  assert.match(response, /^HTTP\/1\.1 400 .*\r\n\r\nRequest body is too large\.$/s);
});

test('ends a call when its client disconnects, and all calls when the bridge stops', async (t) => {
  const called = Promise.withResolvers<AbortSignal>();
  let next = called;
  const { bridge, post } = await start(t, {
    onToolCall: async (_name, _values, { signal }) => {
      next.resolve(signal);
      await once(signal, 'abort');
      throw signal.reason;
    },
  });
  const message = { id: 1, method: 'tools/call', params: { name: 'echo' } };
  const client = new AbortController();
  const left = assert.rejects(post(message, { signal: client.signal }));
  const signal = await called.promise;
  client.abort();
  await once(signal, 'abort');
  assert.equal(signal.reason.message, 'the MCP client hung up');
  await left;

  next = Promise.withResolvers();
  const cut = assert.rejects(post(message));
  const stillOpen = await next.promise;
  await bridge.stop();
  await cut;
  assert.equal(stillOpen.aborted, true);
});

test('cancels the call that a client has given up, unless another open call has the same id', async (t) => {
  const signals: AbortSignal[] = [];
  const { url, post } = await start(t, {
    onToolCall: async (_name, _values, { signal }) => {
      signals.push(signal);
      await once(signal, 'abort');
      throw signal.reason;
    },
  });
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(url)));
  t.after(() => client.close());
  await assert.rejects(client.callTool({ name: 'echo' }, undefined, { timeout: 50 }), /timed out/);
  await until('the end of the call', () => signals[0]?.aborted === true);
  assert.equal(signals[0]?.reason.message, 'the MCP client cancelled the call');

  const call = (id: number) => post({ id, method: 'tools/call', params: { name: 'echo' } });
  const cancel = (requestId: number) =>
    post({ method: 'notifications/cancelled', params: { requestId } });
  const open = [call(7), call(7), call(8)];
  await until('the calls', () => signals.length === 4);
  await cancel(7);
  await cancel(8);
  await open[2];
  assert.deepEqual(
    signals
      .slice(1)
      .map(({ aborted }) => aborted)
      .sort(),
    [false, false, true],
  );
  for (const unanswered of open) unanswered.catch(() => {});
});

test('sends heartbeats, and logs once that all streams are lost', async (t) => {
  let now = 0;
  const { bridge, url, log, post } = await start(t, { now: () => now });
  const listen = async () => {
    const client = new AbortController();
    const response = await fetch(url, { signal: client.signal });
    const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
    return { client, read: async () => (await reader?.read())?.value };
  };
  const [first, second] = [await listen(), await listen()];
  assert.deepEqual([await first.read(), await second.read()], ['id: 1\n\n', 'id: 2\n\n']);
  bridge.setTools([ECHO]);
  const changed = 'data: {"jsonrpc":"2.0","method":"notifications/tools/list_changed"}\n\n';
  assert.deepEqual([await first.read(), await second.read()], [changed, changed]);

  await post({ method: 'notifications/initialized' });
  for (const { client } of [first, second]) client.abort();
  await until('the end of the streams', () => bridge.activeStreamCount === 0);
  now = 29_999;
  assert.equal(bridge.checkHealth(), false);
  now = 30_000;
  assert.deepEqual([bridge.healthWarning, log], [true, []]);
  assert.deepEqual([bridge.checkHealth(), bridge.checkHealth()], [true, true]);
  await listen();
  assert.deepEqual([bridge.checkHealth(), bridge.checkHealth()], [false, false]);
  assert.deepEqual(log, [
    'connectors bridge: no active GET stream for 30000ms after a client initialized — tools remain registered but calls will fail; Harness will not be restarted automatically',
    'connectors bridge: GET stream active again, health warning cleared',
  ]);

  const { info } = bridge;
  await bridge.stop();
  assert.deepEqual([bridge.info, bridge.activeStreamCount], [undefined, 0]);
  await assert.rejects(fetch(url));
  assert.notEqual((await bridge.start()).bridgeToken, info?.bridgeToken);
  now = 100_000;
  assert.equal(bridge.checkHealth(), false);
});
