import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve } from '../../peers/common/listen.ts';
import { authorizedScope, endpoint, sendAuthorized, sendBounded } from './server-requests.ts';
import type { SessionState } from './session.ts';

test('a request is bounded until its body is read, and a cancelled one did not time out', async (t) => {
  const { origin: url } = await serve(t, (_request, response) => {
    response.writeHead(200);
    response.write('{');
  });
  const options = { request: fetch, url, method: 'GET' };

  assert.equal((await sendBounded({ ...options, timeoutMs: 50 })).kind, 'timeout');

  const abort = new AbortController();
  const cancelled = sendBounded({ ...options, signal: abort.signal });
  abort.abort();
  for (const answer of [
    await cancelled,
    await sendBounded({ ...options, signal: abort.signal }),
    await sendBounded({ ...options, url: 'http://127.0.0.1:1/' }),
  ]) {
    assert.equal(answer.kind, 'unreachable');
  }
});

test('a scope ends with its workspace and with its person', () => {
  const ann = {
    status: 'signed-in',
    user: { id: 'ann' },
    workspaceSlug: 'a b',
    workspaceName: undefined,
    organizationName: undefined,
  } as const;
  let state: SessionState = ann;
  const session = { getState: () => state };
  const scope = authorizedScope(session, 'https://app.test//');
  assert.equal(scope?.url('/files?x=1'), 'https://app.test/s/a%20b/api/files?x=1');
  for (const [next, current] of [
    [{ ...ann, organizationName: 'new' }, true],
    [{ ...ann, user: { id: 'ben' } }, false],
    [{ ...ann, workspaceSlug: 'other' }, false],
    [{ status: 'signed-out', reason: 'signed-out' }, false],
  ] as const) {
    state = next;
    assert.equal(scope?.stillCurrent(), current);
  }
  state = { ...ann, workspaceSlug: undefined };
  assert.equal(authorizedScope(session, 'https://app.test'), null);
  assert.equal(endpoint('https://app.test', '/api/workspace'), 'https://app.test/api/workspace');
});

test('a refused token is renewed once, and no answer outlives its session', async () => {
  const cases: readonly {
    readonly answers: readonly number[];
    readonly renewed?: string | null;
    /** The session ends while this request is out. */
    readonly endsAt?: number;
    readonly result: number | 'signed-out';
    readonly released: readonly number[];
  }[] = [
    { answers: [200], result: 200, released: [] },
    { answers: [401, 200], result: 200, released: [401] },
    { answers: [401, 401], result: 401, released: [401] },
    { answers: [401], renewed: null, result: 'signed-out', released: [401] },
    { answers: [200], endsAt: 1, result: 'signed-out', released: [200] },
    { answers: [401], endsAt: 1, result: 'signed-out', released: [401] },
  ];
  for (const { answers, renewed = 'new', endsAt, result, released } of cases) {
    const sent: string[] = [];
    const freed: number[] = [];
    const exchange = await sendAuthorized<number>({
      session: { getAccessToken: async () => 'old', refreshAccessToken: async () => renewed },
      stillCurrent: () => sent.length !== endsAt,
      async send(token) {
        sent.push(token);
        return answers[sent.length - 1] ?? assert.fail('one request too many');
      },
      unauthorized: (status) => status === 401,
      release: (status) => freed.push(status),
    });
    assert.equal(exchange.kind === 'answered' ? exchange.answer : exchange.kind, result);
    assert.deepEqual(sent, ['old', 'new'].slice(0, answers.length));
    assert.deepEqual(freed, released);
  }
});
