import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl, readLaunches } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';

test('renews a token in its last minute, once for all callers, and keeps it while the renewal fails', async (t) => {
  const app = await prepareApp(t, { STANDIN_SCENARIO: 'record' });
  const { user, authServer, gateway } = app;
  authServer.play('token-59-seconds');
  app.start();
  await user.clicks('登录');
  await app.approveSignIn('mei');
  await user.sees(SIGNED_IN_TEXT);
  const launch = readLaunches(join(app.directory, 'harness')).at(-1);
  assert.ok(launch);
  const agent = createHarnessControl(launch);
  /**
   * Sends ten requests at once. Returns the tokens that reach the gateway, and the number of
   * renewals.
   */
  async function sendRequests() {
    const gatewayStart = gateway.requests.length;
    const authStart = authServer.requests.length;
    const request = { server: 'GATEWAY_BROKER', method: 'GET', path: '/v1/models' };
    await Promise.all(Array.from({ length: 10 }, () => agent.call(request)));
    const tokens = gateway.requests.slice(gatewayStart).map(({ headers }) => headers.authorization);
    assert.equal(tokens.length, 10);
    return { tokens: [...new Set(tokens)], renewals: authServer.requests.length - authStart };
  }

  authServer.play('token-59-seconds', 0);
  authServer.play('token-unavailable');
  const old = await sendRequests();
  authServer.play('token-unavailable', 0);
  authServer.play('token-gateway-page');
  assert.deepEqual((await sendRequests()).tokens, old.tokens);

  authServer.play('token-gateway-page', 0);
  authServer.play('token-65-seconds');
  const renewed = await sendRequests();
  assert.notDeepEqual(renewed.tokens, old.tokens);
  assert.deepEqual([old.tokens.length, renewed.tokens.length, renewed.renewals], [1, 1, 1]);
  assert.deepEqual(await sendRequests(), { tokens: renewed.tokens, renewals: 0 });
});
