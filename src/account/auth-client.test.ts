import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startAuthServer } from '../../peers/auth-server/main.ts';
import { createCodeChallenge, createCodeVerifier } from '../common/pkce.ts';
import { type AuthClient, createOrvaneAuthClient } from './auth-client.ts';
import { isInvalidGrant, isOrvaneAuthError } from './auth-error.ts';

test('completes a whole session at the auth server, and logs no secrets', async (t) => {
  const server = await startAuthServer();
  t.after(server.stop);
  const log: string[] = [];
  const client = createOrvaneAuthClient({
    auth: { authOrigin: `${server.origin}/`, clientId: 'desktop' },
    request: fetch,
    log: (line) => log.push(line),
  });

  const codeVerifier = createCodeVerifier();
  const flow = await client.startDesktopLogin({ codeChallenge: createCodeChallenge(codeVerifier) });
  assert.deepEqual(await client.pollDesktopLogin(flow), { status: 'pending' });
  const decision = new URLSearchParams({ person: 'mei', decision: 'approve' });
  await fetch(flow.authorizeUrl, { method: 'POST', body: decision });
  const poll = await client.pollDesktopLogin(flow);
  assert.ok(poll.status === 'ready');

  const exchanged = await client.exchangeCode({ ...poll, codeVerifier });
  const [organization, ...others] = await client.listOrganizations(exchanged);
  assert.ok(organization && others.length === 0);
  const bound = await client.switchOrganization({ ...exchanged, organizationId: organization.id });
  assert.equal((await client.getUserInfo(bound)).sub, 'mei');

  const renewed = await client.refresh(bound);
  await client.revoke(renewed);
  await assert.rejects(client.refresh(renewed), isInvalidGrant);

  server.play('poll-unavailable', 1);
  await assert.rejects(client.pollDesktopLogin(flow), { status: 503, code: 'invalid_response' });
  assert.match(log.at(-1) ?? '', /^GET \/oauth\/desktop-login\/flows\/:flow_id -> 503 in/);
  const secrets = [flow.flowId, flow.pollToken, poll.code, codeVerifier, bound.accessToken];
  for (const secret of [...secrets, renewed.refreshToken]) {
    assert.ok(!log.join('\n').includes(secret));
  }
});

/** Returns what an operation makes of a response: its result, or the code of its error. */
async function outcome(
  operation: (client: AuthClient) => Promise<unknown>,
  [status, body]: readonly [number, unknown],
): Promise<unknown> {
  const client = createOrvaneAuthClient({
    auth: { authOrigin: 'https://auth.test', clientId: 'desktop' },
    request: async () =>
      new Response(typeof body === 'string' ? body : JSON.stringify(body), { status }),
    log: () => undefined,
  });
  return operation(client).catch((error) => (isOrvaneAuthError(error) ? error.code : error));
}

test("goes by the state in a poll's response, and by the HTTP status only without one", async () => {
  const ready = { status: 'ready', code: 'c', redirect_uri: 'r' };
  const cases: readonly (readonly [number, unknown, unknown])[] = [
    [429, { status: 'pending' }, { status: 'pending' }],
    [429, '', { status: 'slow_down' }],
    [404, { status: 'expired' }, { status: 'expired' }],
    [404, { error: { code: 'invalid_flow' } }, { status: 'invalid_flow' }],
    [403, { error: { code: 'forbidden' } }, 'forbidden'],
    [200, { status: 'denied' }, { status: 'denied', error: 'access_denied' }],
    [200, { ...ready, state: 's' }, { status: 'ready', code: 'c', redirectUri: 'r', state: 's' }],
    [200, ready, 'invalid_flow_state'],
    [200, { status: 'new' }, 'invalid_flow_state'],
    [200, {}, 'invalid_response'],
    [500, '<html>', 'invalid_response'],
  ];
  for (const [status, body, expected] of cases) {
    const poll = (client: AuthClient) => client.pollDesktopLogin({ flowId: 'f', pollToken: 'p' });
    assert.deepEqual(await outcome(poll, [status, body]), expected, JSON.stringify(body));
  }
});

test('throws if a response lacks required fields', async () => {
  const tokens = { access_token: 'a', refresh_token: 'r', expires_in: 3600 };
  const flow = { flow_id: 'f', poll_token: 'p', authorize_url: 'https://auth.test/f' };
  const refresh = (client: AuthClient) => client.refresh({ refreshToken: 'r' });
  const start = (client: AuthClient) => client.startDesktopLogin({ codeChallenge: 'c' });
  const list = (client: AuthClient) => client.listOrganizations({ accessToken: 'a' });
  const started = { flowId: 'f', authorizeUrl: 'https://auth.test/f', pollToken: 'p' };
  const cases: readonly (readonly [(client: AuthClient) => Promise<unknown>, unknown, unknown])[] =
    [
      [refresh, { ...tokens, expires_in: '3600' }, 'invalid_response'],
      [refresh, { ...tokens, refresh_token: '' }, 'invalid_response'],
      [start, { ...flow, authorize_url: 'file:///etc/passwd' }, 'invalid_response'],
      [
        start,
        { ...flow, expires_at: 'soon', poll_interval_sec: 0 },
        { ...started, expiresAt: undefined, pollIntervalSec: 2 },
      ],
      [list, { organizations: [null, 7, { id: 'o' }] }, [{ id: 'o', name: null, role: null }]],
      [list, { organizations: [{ name: 'O' }] }, 'invalid_response'],
      [list, {}, 'invalid_response'],
    ];
  for (const [operation, body, expected] of cases) {
    assert.deepEqual(await outcome(operation, [200, body]), expected, JSON.stringify(body));
  }
});
