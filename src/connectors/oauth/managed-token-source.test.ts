import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ExchangeResult } from './client.ts';
import { createManagedTokenSource } from './managed-token-source.ts';

const DISCOVERY = { resource: '', resourceMetadataUrl: '' };
const INVALID: ExchangeResult = { kind: 'subject_token_invalid', message: 'm' };

/** Creates a source whose exchanges return `results`, then tokens that last 300 seconds. */
function start(t: TestContext, ...results: ExchangeResult[]) {
  t.mock.timers.enable({ apis: ['Date'] });
  const sent: string[] = [];
  let granted = false;
  const login = { token: 'login' as string | null, renewed: 'login 2' as string | null };
  const startSource = () =>
    createManagedTokenSource({
      exchange: async (_, loginToken) => {
        sent.push(loginToken);
        return (
          results.shift() ?? {
            kind: 'exchanged',
            accessToken: `t${sent.length}`,
            accessTokenExpiresAt: Date.now() + 300_000,
          }
        );
      },
      getLoginToken: async () => login.token,
      refreshLoginToken: async () => login.renewed,
      history: {
        succeeded: () => granted,
        record() {
          granted = true;
        },
      },
      log: () => {},
    });
  return { source: startSource(), startSource, sent, login, results };
}

const ok = (accessToken: string) => ({ kind: 'ok', accessToken });

test('replaces a token a minute before it expires, or earlier if it must last longer', async (t) => {
  const { source } = start(t);
  const both = [source.token(DISCOVERY), source.renew(DISCOVERY), source.token(DISCOVERY)];
  assert.deepEqual(await Promise.all(both), [ok('t1'), ok('t1'), ok('t1')]);
  t.mock.timers.tick(210_000);
  assert.deepEqual(await source.token(DISCOVERY), ok('t1'));
  assert.deepEqual(await source.token(DISCOVERY, 100_000), ok('t2'));
  t.mock.timers.tick(241_000);
  assert.deepEqual(await source.token(DISCOVERY), ok('t3'));
  assert.deepEqual(await source.renew(DISCOVERY), ok('t4'));
});

test('refreshes the sign-in token once when the server refuses it', async (t) => {
  const { source, sent, login, results } = start(t, INVALID, INVALID);
  const refused = { kind: 'unavailable', code: 'subject_token_invalid', message: 'm' };
  assert.deepEqual(await source.token(DISCOVERY), refused);
  assert.deepEqual(sent, ['login', 'login 2']);
  results.push(INVALID);
  assert.deepEqual(await source.token(DISCOVERY), ok('t4'));

  results.push(INVALID);
  login.renewed = null;
  const unrenewed = await source.renew(DISCOVERY);
  assert.equal(unrenewed.kind === 'unavailable' && unrenewed.code, 'login_required');
  login.token = null;
  const signedOut = await source.token(DISCOVERY);
  assert.equal(signedOut.kind === 'unavailable' && signedOut.code, 'no_session');
  assert.equal(sent.length, 5);
});

test('distinguishes access that was never given from access that was revoked', async (t) => {
  const refusal: ExchangeResult = { kind: 'not_granted', code: 'scope_not_granted', message: 'm' };
  const { source, startSource, results } = start(t, refusal);
  const refused = (everExchanged: boolean) => ({
    kind: 'not_granted',
    code: 'scope_not_granted',
    everExchanged,
  });
  assert.deepEqual(await source.token(DISCOVERY), refused(false));
  assert.deepEqual(await source.token(DISCOVERY), ok('t2'));
  results.push(refusal);
  assert.deepEqual(await startSource().token(DISCOVERY), refused(true));
});

test('returns no earlier token after clear, not even from a running exchange', async (t) => {
  const { source } = start(t);
  const waiting = source.token(DISCOVERY);
  source.clear();
  const next = source.token(DISCOVERY);
  assert.deepEqual(await waiting, { kind: 'superseded' });
  assert.deepEqual(await next, ok('t2'));
  source.clear();
  assert.deepEqual(await source.token(DISCOVERY), ok('t3'));
});
