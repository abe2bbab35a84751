import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { readLaunches, setScenarios } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

const EXPIRED = '登录状态已失效，需要重新登录';

test('a person whose session was revoked learns so at work and at the start, and no agent stays', async (t) => {
  const app = await prepareApp(t);
  const { user, authServer, gateway } = app;
  const agents = () => app.processes().filter(({ commandLine }) => commandLine.includes('ravk.js'));
  async function signIn(seen = SIGNED_IN_TEXT) {
    authServer.play('invalid-grant', 0);
    authServer.play('token-59-seconds');
    await user.clicks('登录');
    await app.approveSignIn('mei');
    await user.sees(seen);
  }

  // Until then every token is to be renewed at once, whoever in the app asks for it first.
  function revoke() {
    authServer.play('token-59-seconds', 0);
    authServer.play('invalid-grant');
  }

  app.start();
  await signIn();
  assert.equal(agents().length, 1);
  await user.clicks('问点什么，或交代一件事');
  await user.types('你好');
  revoke();
  await user.clicks('发送');
  await user.sees(EXPIRED);
  assert.deepEqual(agents(), []);

  // Neither does anybody wait for an agent that takes its time.
  const home = join(app.directory, 'harness');
  setScenarios(home, 'record no-launch-line');
  await signIn('正在启动');
  const { environment } = await until('the next agent', () => readLaunches(home).at(-1));
  revoke();
  gateway.play('invalid_token', 1);
  const headers = { authorization: `Bearer ${environment.RAVK_GATEWAY_BROKER_TOKEN}` };
  const models = `http://127.0.0.1:${environment.RAVK_GATEWAY_BROKER_PORT}/v1/models`;
  await fetch(models, { headers }).catch(() => {});
  await user.sees(EXPIRED);
  assert.deepEqual(agents(), []);
  setScenarios(home, '');

  // Refused only at the second request, when the start goes on already.
  await signIn();
  await app.quit();
  authServer.play('token-unavailable', 1);
  revoke();
  app.start();
  await user.sees(EXPIRED);
  assert.deepEqual(agents(), []);

  // After such a start the end of a session is noticed as ever.
  await signIn();
  await user.clicks('问点什么，或交代一件事');
  await user.types('你好');
  revoke();
  await user.clicks('发送');
  await user.sees(EXPIRED);
});
