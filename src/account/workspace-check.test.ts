import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NetworkRequest } from '../platform/platform.ts';
import type { SessionState } from './session.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';
import { checkWorkspace, keepWorkspaceAnswer } from './workspace-check.ts';

const ANSWERS: readonly (readonly [status: number, body: unknown, expected: string])[] = [
  [200, { kind: 'ok', slug: 'acme', name: 'Acme' }, 'ok acme Acme'],
  [200, { kind: 'ok', slug: 'acme' }, 'ok acme acme'],
  [200, { kind: 'ok' }, 'refused'],
  [403, { kind: 'notInvited' }, 'not-invited'],
  [200, { kind: 'profileRequired' }, 'profile-required'],
  [401, { kind: 'unauthorized' }, 'unauthorized'],
  [200, { kind: 'unauthorized' }, 'refused'],
  [428, '', 'profile-required'],
  [401, '<html>', 'unauthorized'],
  [404, '<html>', 'failed'],
  [502, {}, 'failed'],
  [200, '<html>Please sign in to the hotel network</html>', 'refused'],
  [200, {}, 'refused'],
];

test('tells a refused account from a response that says nothing about it', async () => {
  for (const [status, body, expected] of ANSWERS) {
    const sent: string[] = [];
    const request: NetworkRequest = async (url, { method, headers }) => {
      sent.push(`${method} ${url} ${headers.authorization}`);
      return { status, text: async () => (typeof body === 'string' ? body : JSON.stringify(body)) };
    };
    const check = await checkWorkspace({
      appOrigin: 'https://app.example/',
      accessToken: 'token',
      request,
    });
    const told = check.kind === 'ok' ? `ok ${check.slug} ${check.name}` : check.kind;
    assert.equal(told, expected, `${status} ${JSON.stringify(body)}`);
    assert.deepEqual(sent, ['GET https://app.example/api/workspace Bearer token']);
  }
});

test('does not treat an unreachable or slow server as a refusal', async () => {
  const common = { appOrigin: 'https://app.example', accessToken: 'token' };
  const unreachable = await checkWorkspace({
    ...common,
    request: () => Promise.reject(new Error('connection refused')),
  });
  assert.deepEqual(unreachable, {
    kind: 'failed',
    message: 'The workspace check could not reach https://app.example/api/workspace',
  });
  const late = await checkWorkspace({
    ...common,
    timeoutMs: 1,
    request: (_url, { signal }) =>
      new Promise((_resolve, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason));
      }),
  });
  assert.deepEqual(late, {
    kind: 'failed',
    message: 'The workspace check got no answer in 1ms',
  });
});

test('saves a workspace only for the user for whom it was requested', () => {
  const signedOut: SessionState = { status: 'signed-out', reason: 'signed-out' };
  const somebodyElse: SessionState = { ...SIGNED_IN, user: { id: 'ben' } };
  const rememberedBy = (asked: SessionState, now: SessionState) => {
    const { session } = createScriptedSession(now);
    keepWorkspaceAnswer(session, asked, { kind: 'ok', slug: 'acme', name: 'Acme' });
    const state = session.getState();
    return state.status === 'signed-in' ? state.workspaceSlug : undefined;
  };
  assert.equal(rememberedBy(SIGNED_IN, SIGNED_IN), 'acme');
  assert.equal(rememberedBy(SIGNED_IN, somebodyElse), undefined);
  assert.equal(rememberedBy(signedOut, SIGNED_IN), undefined);
  assert.equal(rememberedBy(SIGNED_IN, signedOut), undefined);
});
