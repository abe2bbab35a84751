import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NetworkFetch } from '../platform/platform.ts';
import type { NextSessionState } from './session-state.ts';
import { createScriptedSession, SIGNED_IN } from './test-session.ts';
import { checkWorkspace, fetchWorkspace } from './workspace-check.ts';

const RESPONSES: readonly (readonly [status: number, body: unknown, expected: string])[] = [
  [200, { kind: 'ok', slug: 'acme', name: 'Acme' }, 'ok acme Acme'],
  [200, { kind: 'ok', slug: 'acme' }, 'ok acme acme'],
  [200, { kind: 'ok' }, 'refused'],
  [403, { kind: 'notInvited' }, 'not-invited'],
  [200, { kind: 'profileRequired' }, 'profile-required'],
  [401, { kind: 'unauthorized' }, 'unauthorized'],
  [200, { kind: 'unauthorized' }, 'refused'],
  [428, '', 'profile-required'],
  [401, '', 'unauthorized'],
  // Sent by something in between.
  [401, '<html>', 'failed'],
  [403, '<html>', 'failed'],
  [404, '', 'failed'],
  [502, {}, 'failed'],
  [200, '<html>Please sign in to the hotel network</html>', 'failed'],
  [200, {}, 'refused'],
];

test('tells a refused account from a response that says nothing about it', async () => {
  for (const [status, body, expected] of RESPONSES) {
    const sent: string[] = [];
    const request: NetworkFetch = async (url, { method, headers } = {}) => {
      sent.push(`${method} ${url} ${headers?.authorization}`);
      return typeof body === 'string'
        ? new Response(body, { status, headers: { 'content-type': 'text/html' } })
        : Response.json(body, { status });
    };
    const check = await checkWorkspace({
      appOrigin: 'https://app.example/',
      accessToken: 'token',
      request,
    });
    const result = check.kind === 'ok' ? `ok ${check.slug} ${check.name}` : check.kind;
    assert.equal(result, expected, `${status} ${JSON.stringify(body)}`);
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
    request: (_url, { signal } = {}) =>
      new Promise((_resolve, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason));
      }),
  });
  assert.deepEqual(late, {
    kind: 'failed',
    message: 'The workspace check got no answer in 1ms',
  });
});

test('saves a workspace only if the same user is still signed in', async () => {
  const unnamed = { ...SIGNED_IN, user: undefined };
  const cases: readonly (readonly [NextSessionState, NextSessionState, slug?: string])[] = [
    [SIGNED_IN, SIGNED_IN, 'acme'],
    // The server may name the user while the workspace is being requested.
    [unnamed, SIGNED_IN, 'acme'],
    [SIGNED_IN, { ...SIGNED_IN, user: { id: 'ben' } }],
    [SIGNED_IN, { status: 'signed-out', reason: 'signed-out' }],
  ];
  for (const [before, after, slug] of cases) {
    const { session, change } = createScriptedSession(before);
    const request: NetworkFetch = async () => {
      change(after);
      return new Response('{"kind":"ok","slug":"acme"}');
    };
    await fetchWorkspace({ appOrigin: 'https://app.example', session, request });
    const state = session.getState();
    assert.equal(state.status === 'signed-in' ? state.workspaceSlug : undefined, slug);
  }
});
