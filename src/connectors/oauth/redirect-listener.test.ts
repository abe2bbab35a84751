import assert from 'node:assert/strict';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { startLoopbackCallbackServer } from './redirect-listener.ts';

async function start(t: TestContext, timeoutMs?: number) {
  const listener = await startLoopbackCallbackServer({
    locale: 'zh',
    productName: 'Orvane AI Dev',
    timeoutMs,
    isExpectedState: (state) => state === 'mine',
  });
  t.after(listener.close);
  /** Returns the status and the outcome on the page. */
  const visit = async (query: string, method = 'GET', address = listener.redirectUri) => {
    const response = await fetch(`${address}${query}`, { method });
    const page = await response.text();
    assert.ok(!page.includes('<b>'));
    return `${response.status} ${/data-outcome="([\w-]+)"/.exec(page)?.[1]}`;
  };
  return { ...listener, visit };
}

test('accepts only the redirect of this authorization, once', async (t) => {
  const { result, visit } = await start(t);
  const cases: readonly (readonly [query: string, status: number, method?: string])[] = [
    ['/?state=mine&code=c', 404],
    ['?state=mine&code=c', 404, 'POST'],
    ['?code=c', 400],
    ['?state=another&code=c', 400],
    ['?state=another&error=access_denied', 400],
    ['?state=mine&code=', 400],
  ];
  for (const [query, status, method] of cases) {
    assert.equal(await visit(query, method), `${status} failure`, query);
  }
  const first = visit('?state=mine&code=first&iss=');
  const second = visit('?state=mine&code=second').catch(() => 'closed');
  assert.equal(await first, '200 success');
  assert.deepEqual(await result, { kind: 'code', code: 'first', iss: undefined });
  await second;
});

test('returns the error of the server, and shows the user a text for it', async (t) => {
  const cases = [
    ['error=access_denied', 'cancelled'],
    ['error=access_denied&orvane_error=scope_not_granted', 'not-granted'],
    ['error=server_error&error_description=<b>x', 'failure'],
  ] as const;
  for (const [query, outcome] of cases) {
    const { result, visit } = await start(t);
    assert.equal(await visit(`?state=mine&iss=i&${query}`), `400 ${outcome}`);
    const parameters = new URLSearchParams(query);
    assert.deepEqual(await result, {
      kind: 'error',
      error: parameters.get('error'),
      description: parameters.get('error_description') ?? undefined,
      iss: 'i',
      orvaneError: parameters.get('orvane_error') ?? undefined,
    });
  }
});

test('finishes sending the page before it closes, and closes idle connections', async (t) => {
  const { result, port, close, visit } = await start(t);
  const idle = connect(port, '127.0.0.1');
  const page = visit('?state=mine&code=c', 'GET', `http://localhost:${port}/oauth/callback`);
  await result;
  await close();
  assert.equal(await page, '200 success');
  await text(idle);
  await assert.rejects(visit('?state=mine&code=c'));
});

test('ends without a redirect after the timeout, or when it is closed', async (t) => {
  const late = await start(t, 10);
  assert.deepEqual(await late.result, { kind: 'timeout' });
  const closed = await start(t);
  await closed.close();
  assert.deepEqual(await closed.result, { kind: 'cancelled' });
});
