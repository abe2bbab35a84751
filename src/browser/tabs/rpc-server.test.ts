import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { AgentBrowserError } from '../../page-automation/index.ts';
import { type AgentBrowserRpcOptions, createAgentBrowserRpcServer } from './rpc-server.ts';

async function start(t: TestContext, options: Partial<AgentBrowserRpcOptions> = {}) {
  const logLines: string[] = [];
  const server = createAgentBrowserRpcServer({
    handle: async (envelope) => envelope,
    lifecycle: async () => {},
    siteRules: async (envelope) => envelope,
    choice: async () => ({ browser: 'chrome' }),
    log: (...words) => void logLines.push(words.join('; error=')),
    ...options,
  });
  const { port, token } = await server.start();
  t.after(server.stop);
  async function send(path: string, body: unknown, changes: RequestInit = {}) {
    const response = await fetch(`http://127.0.0.1:${port}/v1/agent-browser${path}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: typeof body === 'string' ? body : JSON.stringify(body),
      ...changes,
    });
    const { ok, result, error } = Object(await response.json());
    return [response.status, ok ? result : error.code] as const;
  }
  return { send, port, token, logLines };
}

const ACTION = { sessionId: 's', workspaceKey: 'session:s', action: 'click' };

test('refuses requests without the token, and malformed requests', async (t) => {
  const { send, port, token } = await start(t, { bodyTimeoutMs: 50 });
  const filled = { ...ACTION, args: { a: '' } };
  const room = 64 * 1024 - JSON.stringify(filled).length;
  const cases: readonly (readonly [status: number, ...Parameters<typeof send>])[] = [
    [401, '', ACTION, { headers: {} }],
    [401, '', ACTION, { headers: { authorization: `Bearer ${token}a` } }],
    [200, '?a', ACTION, { headers: { authorization: `bearer\t${token}` } }],
    [404, '/', '', { method: 'GET', body: null }],
    [405, '', '', { method: 'GET', body: null }],
    [200, '', { ...filled, args: { a: 'x'.repeat(room) } }],
    [413, '', { ...filled, args: { a: 'x'.repeat(room + 1) } }],
    [400, '', ''],
    [400, '', [ACTION]],
    [400, '', { ...ACTION, sessionId: 'x'.repeat(257) }],
    [400, '', { ...ACTION, workspaceKey: 'session:other' }],
    [400, '', { ...ACTION, workspaceKey: 'cwd:' }],
    [400, '', { ...ACTION, args: [] }],
    [400, '/lifecycle', { event: 'turn-ended', sessionId: 's', turn: 2.5 }],
    [200, '/lifecycle', { event: 'turn-ended', sessionId: 's' }],
    [400, '/lifecycle', { event: 'other' }],
    [400, '/site-rules', { op: 'trust', host: '', sessionId: 's' }],
    [400, '/site-rules', { op: 'import-legacy', sites: [{ host: 'a.test' }] }],
    [200, '/site-rules', { op: 'import-legacy', sites: [{ host: 'a.test', trustedAt: 1 }] }],
  ];
  for (const [status, ...request] of cases) {
    assert.equal((await send(...request))[0], status, JSON.stringify(request).slice(0, 200));
  }

  const incomplete = request({
    port,
    method: 'POST',
    path: '/v1/agent-browser',
    headers: { authorization: `Bearer ${token}`, 'content-length': 100 },
  });
  incomplete.write('{');
  const [late] = await once(incomplete, 'response');
  assert.equal(late.statusCode, 408);
  assert.equal(Object(await json(late)).error.code, 'bad-request');
});

test('responds with the result or error of an action, and cancels it when the client disconnects', async (t) => {
  const cancelled = Promise.withResolvers<unknown>();
  const { send, logLines } = await start(t, {
    async handle({ action }, signal) {
      if (action === 'cut') return { title: '😀'.slice(0, 1) };
      if (action === 'refused') throw new AgentBrowserError('stale-ref', 'gone');
      if (action === 'broken') throw new TypeError('a secret');
      signal.addEventListener('abort', () => cancelled.resolve(signal.reason));
      return new Promise(() => {});
    },
    choice: async () => {
      throw new Error('unreadable');
    },
  });
  assert.deepEqual(await send('', { ...ACTION, action: 'cut' }), [200, { title: '\ufffd' }]);
  assert.deepEqual(await send('', { ...ACTION, action: 'refused' }), [200, 'stale-ref']);
  assert.deepEqual(await send('', { ...ACTION, action: 'broken' }), [200, 'unavailable']);
  assert.deepEqual(await send('/choice', {}), [200, { browser: 'builtin' }]);
  assert.deepEqual(logLines, [
    'broken failed unexpectedly; error=TypeError',
    'browser choice unreadable; answering builtin; error=Error',
  ]);
  await assert.rejects(send('', ACTION, { signal: AbortSignal.timeout(30) }));
  assert.match(String(await cancelled.promise), /the browser request was cancelled/);
});

test('sends data while the agent waits for the user, and reports a failure after that', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const begun = Promise.withResolvers<void>();
  const end = Promise.withResolvers<never>();
  const { port, token } = await start(t, {
    handle() {
      begun.resolve();
      return end.promise;
    },
  });
  const waiting = fetch(`http://127.0.0.1:${port}/v1/agent-browser`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify(ACTION),
  });
  await begun.promise;
  t.mock.timers.tick(30_000);
  const response = await waiting;
  end.reject(new AgentBrowserError('timeout', 'Too late'));
  assert.match(await response.text(), /^ \{"ok":false,"error":\{"code":"timeout"/);
});
