import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ExchangeResult } from './client.ts';
import { createManagedTokenSource } from './managed-token-source.ts';

const DISCOVERY = { resource: '', resourceMetadataUrl: '' };
const INVALID: ExchangeResult = { kind: 'subject_token_invalid', message: 'm' };

/** A source whose exchanges are answered from `answers`, and for 300 s each once there are none left. */
function start(t: TestContext, ...answers: ExchangeResult[]) {
  t.mock.timers.enable({ apis: ['Date'] });
  const sent: string[] = [];
  let granted = false;
  const login = { token: 'login' as string | null, renewed: 'login 2' as string | null };
  const startSource = () =>
    createManagedTokenSource({
      exchange: async (_, loginToken) => {
        sent.push(loginToken);
        return (
          answers.shift() ?? {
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
  return { source: startSource(), startSource, sent, login, answers };
}

const ok = (accessToken: string) => ({ kind: 'ok', accessToken });

test('a token serves until its last minute, or for as long as it is needed', async (t) => {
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

test('the sign-in is renewed once when the server calls it invalid', async (t) => {
  const { source, sent, login, answers } = start(t, INVALID, INVALID);
  const refused = { kind: 'unavailable', code: 'subject_token_invalid', message: 'm' };
  assert.deepEqual(await source.token(DISCOVERY), refused);
  assert.deepEqual(sent, ['login', 'login 2']);
  answers.push(INVALID);
  assert.deepEqual(await source.token(DISCOVERY), ok('t4'));

  answers.push(INVALID);
  login.renewed = null;
  const unrenewed = await source.renew(DISCOVERY);
  assert.equal(unrenewed.kind === 'unavailable' && unrenewed.code, 'login_required');
  login.token = null;
  const signedOut = await source.token(DISCOVERY);
  assert.equal(signedOut.kind === 'unavailable' && signedOut.code, 'no_session');
  assert.equal(sent.length, 5);
});

test('a service that was never granted is told from one that was taken back', async (t) => {
  const refusal: ExchangeResult = { kind: 'not_granted', code: 'scope_not_granted', message: 'm' };
  const { source, startSource, answers } = start(t, refusal);
  const refused = (everExchanged: boolean) => ({
    kind: 'not_granted',
    code: 'scope_not_granted',
    everExchanged,
  });
  assert.deepEqual(await source.token(DISCOVERY), refused(false));
  assert.deepEqual(await source.token(DISCOVERY), ok('t2'));
  answers.push(refusal);
  assert.deepEqual(await startSource().token(DISCOVERY), refused(true));
});

test('after a clearing nobody gets the former token, nor that of an exchange under way', async (t) => {
  const { source } = start(t);
  const waiting = source.token(DISCOVERY);
  source.clear();
  const next = source.token(DISCOVERY);
  assert.deepEqual(await waiting, { kind: 'superseded' });
  assert.deepEqual(await next, ok('t2'));
  source.clear();
  assert.deepEqual(await source.token(DISCOVERY), ok('t3'));
});
