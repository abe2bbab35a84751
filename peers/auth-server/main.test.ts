import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { startAppServer } from '../app-server/main.ts';
import { startAuthServer } from './main.ts';

async function ask(address: string, options: { bearer?: string; body?: object } = {}) {
  const { bearer, body } = options;
  const response = await fetch(address, {
    method: body ? 'POST' : 'GET',
    headers: {
      'content-type': 'application/json',
      ...(bearer && { authorization: `Bearer ${bearer}` }),
    },
    ...(body && { body: JSON.stringify(body) }),
  });
  const result = Object(await response.json().catch(() => undefined));
  return { status: response.status, ...result };
}

test('requires the verifier of the sign-in, and accepts each refresh token once', async (t) => {
  const auth = await startAuthServer();
  const app = await startAppServer();
  t.after(() => Promise.all([auth.stop(), app.stop()]));

  const codeVerifier = randomUUID();
  const flow = await ask(`${auth.origin}/oauth/desktop-login/flows`, {
    body: {
      client_id: 'desktop',
      code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
      code_challenge_method: 'S256',
    },
  });
  const poll = () =>
    ask(`${auth.origin}/oauth/desktop-login/flows/${flow.flow_id}`, { bearer: flow.poll_token });
  assert.equal((await poll()).status, 'pending');

  await fetch(flow.authorize_url, {
    method: 'POST',
    body: new URLSearchParams({ person: 'mei', decision: 'approve' }),
  });
  auth.play('slow-down', 1);
  assert.equal((await poll()).status, 429);
  const { code, redirect_uri: redirectUri } = await poll();

  const exchange = (verifier: string) =>
    ask(`${auth.origin}/oauth/token`, {
      body: {
        grantType: 'authorization_code',
        clientId: 'desktop',
        code,
        redirectUri,
        codeVerifier: verifier,
      },
    });
  assert.equal((await exchange('another')).status, 400);
  const tokens = await exchange(codeVerifier);
  const workspace = await ask(`${app.origin}/api/workspace`, { bearer: tokens.access_token });
  assert.equal(workspace.slug, 'juniper');

  const refresh = (refreshToken: string) =>
    ask(`${auth.origin}/oauth/token`, {
      body: { grantType: 'refresh_token', clientId: 'desktop', refreshToken },
    });
  const renewed = await refresh(tokens.refresh_token);
  assert.equal(renewed.status, 200);
  assert.equal((await refresh(tokens.refresh_token)).error.code, 'invalid_grant');
  assert.equal((await refresh(renewed.refresh_token)).status, 200);
});
