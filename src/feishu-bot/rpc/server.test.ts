import assert from 'node:assert/strict';
import { once } from 'node:events';
import { syncBuiltinESMExports } from 'node:module';
import { connect } from 'node:net';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createAuditEvent, createTestSession } from '../test-session.ts';
import type { FeishuAuditEvent } from './audit-event.ts';
import { createFeishuBotRpcServer, type FeishuBotRpcOptions } from './server.ts';

const APP = { appId: 'cli_abc123' };
const FILE = { source: 'my-files', kind: 'file', ref: 'notes' };

async function start(t: TestContext, options: Partial<FeishuBotRpcOptions> = {}) {
  const { session, change } = createTestSession();
  const secrets = new Map<string, string>();
  const queued: FeishuAuditEvent[] = [];
  /** Log lines and calls of `network.close`. */
  const events: string[] = [];
  const server = createFeishuBotRpcServer({
    credentials: {
      read: (id) => secrets.get(id),
      write: (id, secret) => secrets.set(id, secret).size < 2,
      delete: (id) => void secrets.delete(id),
    },
    audit: { enqueue: (events) => queued.push(...events) > 0 },
    session,
    locale: () => 'en',
    materials: { sync: async (items) => items.map((item) => ({ ...item, state: 'signed-out' })) },
    hideSecret: () => {},
    network: {
      async http(request) {
        throw Object.assign(new Error('a secret'), { code: request.headers['x-fails-with'] });
      },
      upgrade: (_request, socket) => void socket.end('taken over'),
      close: () => void events.push('relays closed'),
    },
    log: (line) => void events.push(line),
    ...options,
  });
  const { port, token } = await server.start();
  t.after(server.stop);

  async function sendRequest(route: string, body: unknown, headers = {}, method = 'POST') {
    const response = await fetch(`http://127.0.0.1:${port}/v1/feishu-bot/${route}`, {
      method,
      headers: { authorization: `Bearer ${token}`, ...headers },
      body: method === 'GET' ? null : typeof body === 'string' ? body : JSON.stringify(body),
    });
    const { ok, result, error } = Object(await response.json());
    return [response.status, ok ? result : `${error.code}: ${error.message}`, response] as const;
  }
  return { server, sendRequest, change, port, token, queued, events };
}

test('serves only the bot, and explains what is wrong with a request', async (t) => {
  const { sendRequest, token, change, queued } = await start(t);
  const twenty = (last: object) => ({
    events: [...Array.from({ length: 19 }, () => createAuditEvent()), createAuditEvent(last)],
  });
  const secret = (appSecret: unknown) => ({ ...APP, appSecret });
  const cases: readonly (readonly [expected: unknown, ...Parameters<typeof sendRequest>])[] = [
    [/^401 unauthorized: /, 'locale', {}, { authorization: '' }],
    [/^401 /, 'locale', {}, { authorization: `Bearer ${token.slice(1)}` }],
    [/^404 bad-request: unknown path/, 'nothing', '', {}, 'GET'],
    [/^405 bad-request: use POST/, 'locale', '', {}, 'GET'],
    [/^400 .*too large/, 'locale', `"${'x'.repeat(200_000)}"`],
    [/^400 .*not valid JSON/, 'locale', ''],
    [{ language: 'en' }, 'locale', 'null'],
    [/^400 .*must be a JSON object/, 'credentials/read', [APP]],
    [/^404 not-found: /, 'credentials/read', APP],
    [/^400 .*appSecret/, 'credentials/write', secret('with blanks')],
    [{}, 'credentials/write', secret('!long-enough~')],
    [{ appSecret: '!long-enough~' }, 'credentials/read', APP],
    [
      /^503 encryption-unavailable: /,
      'credentials/write',
      { ...secret('12345678'), appId: 'cli_other1' },
    ],
    [/^400 .*since/, 'session', { since: null }],
    [/^400 .*since/, 'session', { since: 1.5 }],
    [{ signedIn: true, version: 1 }, 'session', { since: 7 }],
    [/^400 .*1 to 20/, 'audit', { events: [] }],
    [/^400 .*detail must be a string of at most 64 /, 'audit', twenty({ detail: 'x'.repeat(65) })],
    [/^400 .*event_id/, 'audit', { events: [createAuditEvent({ event_id: '1', platform: 'x' })] }],
    [/^400 .*items must be/, 'material-sync', { items: {} }],
    [{ entries: [{ ...FILE, state: 'signed-out' }] }, 'material-sync', { items: [FILE] }],
  ];
  const outcomeOf = async (...request: Parameters<typeof sendRequest>) => {
    const [status, result] = await sendRequest(...request);
    return typeof result === 'string' ? `${status} ${result}` : result;
  };
  for (const [expected, ...request] of cases) {
    const outcome = await outcomeOf(...request);
    const label = JSON.stringify(request).slice(0, 200);
    if (expected instanceof RegExp) assert.match(String(outcome), expected, label);
    else assert.deepEqual(outcome, expected, label);
  }
  assert.equal((await sendRequest('locale', '', {}, 'GET'))[2].headers.get('allow'), 'POST');
  assert.equal(queued.length, 0);

  const names = { chat_id: null, chat_name: '名'.repeat(256), speaker_name: '字'.repeat(256) };
  const largest = { events: twenty({}).events.map((event) => ({ ...event, ...names, more: 1 })) };
  assert.deepEqual(await outcomeOf('audit', largest), { queued: 20 });
  assert.deepEqual(
    [queued[0]?.chat_id, queued[0]?.detail, Object(queued[0]).more],
    [null, null, undefined],
  );

  // The server has not named the user yet, who may not be the owner of the secret.
  change('@juniper');
  assert.match(await outcomeOf('credentials/delete', APP), /^403 signed-out: /);

  change(null);
  assert.match(await outcomeOf('credentials/read', { appId: 'x' }), /^400 /);
  assert.match(await outcomeOf('credentials/read', APP), /^403 signed-out: /);
  assert.match(await outcomeOf('network/http', '', {}, 'GET'), /^403 signed-out: sign in first/);
  assert.deepEqual(await outcomeOf('credentials/delete', APP), {});
});

test('responds to a waiting bot when the user or workspace changes, or after 25 seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Applies the simulated clock to modules that import "node:timers/promises", too.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.timers.reset();
    syncBuiltinESMExports();
  });
  const { sendRequest, change, events } = await start(t);
  let result: unknown;
  const waiting = sendRequest('session', { since: 1 }).then(([, body]) => {
    result = body;
  });
  change('ann@juniper', 'A new name');
  let seconds = 0;
  for (; !result; seconds += 1) {
    t.mock.timers.tick(1000);
    for (let turn = 0; turn < 50; turn += 1) await setImmediate();
  }
  await waiting;
  assert.ok(seconds >= 25);
  assert.deepEqual(result, { signedIn: true, version: 1 });

  const changed = sendRequest('session', { since: 1 });
  change('ann@birch');
  assert.deepEqual((await changed)[1], { signedIn: true, version: 2 });
  assert.deepEqual(events, ['relays closed']);
});

test('reports network errors by the names that browsers use', async (t) => {
  const { sendRequest, events } = await start(t);
  for (const [code, name] of [
    ['ENOTFOUND', 'ERR_NAME_NOT_RESOLVED'],
    ['invalid-target', 'ERR_SYSTEM_NETWORK'],
  ] as const) {
    const [status, , { headers }] = await sendRequest(
      'network/http?x',
      {},
      { 'x-fails-with': code },
    );
    assert.deepEqual([status, headers.get('x-ravk-feishu-network-error')], [502, name]);
  }
  assert.deepEqual(events, [
    '[feishu-network] system request failed; error=ENOTFOUND code=ERR_NAME_NOT_RESOLVED',
    '[feishu-network] system request failed; error=invalid-target',
  ]);
});

test('accepts WebSockets only from the bot, and only while a user is signed in', async (t) => {
  const { port, token, change, server } = await start(t);
  async function upgrade(secret: string): Promise<string> {
    const socket = connect(port, '127.0.0.1');
    const headers = `host: x\r\nconnection: upgrade\r\nupgrade: websocket\r\nauthorization: Bearer ${secret}`;
    socket.write(`GET /any HTTP/1.1\r\n${headers}\r\n\r\n`);
    let received = '';
    socket.on('data', (data) => {
      received += data;
    });
    await once(socket, 'close');
    return received;
  }
  assert.equal(await upgrade(token), 'taken over');
  assert.equal(await upgrade(`${token}0`), '');
  change(null);
  assert.equal(await upgrade(token), '');
  await server.stop();
  assert.equal(server.info, undefined);
});
