import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createHarnessControl, readLaunches, setScenarios } from '../peers/harness/control.ts';
import { startWebSites } from '../peers/web-sites/main.ts';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { eventually, until } from './support/until.ts';

const EXPIRED = '登录状态已失效，需要重新登录';

test('returns to the sign-in page when a session is revoked, and leaves no agent running', async (t) => {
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

  // From now on, the first request of any part of the app must renew the token, which fails.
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

  // A revoked session is also noticed while the agent is still starting.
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

  // The refusal comes only with the second request, while the start continues.
  await signIn();
  await app.quit();
  authServer.play('token-unavailable', 1);
  revoke();
  app.start();
  await user.sees(EXPIRED);
  assert.deepEqual(agents(), []);

  // After such a start, the end of a session is noticed as usual.
  await signIn();
  await user.clicks('问点什么，或交代一件事');
  await user.types('你好');
  revoke();
  await user.clicks('发送');
  await user.sees(EXPIRED);
});

test('leaves nothing in the agent’s clipboard for the user who signs in after an expired session', async (t) => {
  const sites = await startWebSites();
  t.after(sites.stop);
  const { user, authServer, gateway, launch, approveSignIn } = await startSignedInApp(t, {
    ORVANE_BROWSER_ARGUMENTS: JSON.stringify(sites.browserArguments),
  });

  /** Lets the agent press the keys in a new form with this name, and returns the name after that. */
  async function press(name: string, ...keys: readonly string[]): Promise<string> {
    const act = async (action: string, args: object = {}) => {
      const { chunks } = await createHarnessControl(launch()).call({
        server: 'BROWSER_USE',
        method: 'POST',
        path: '/v1/agent-browser',
        body: { sessionId: 'a', workspaceKey: 'cwd:/work', action, args },
      });
      return JSON.parse(chunks.map(({ text }) => text).join('')).result;
    };
    // After a sign-in, the agent's page may not be ready yet.
    await eventually(async () => Boolean(await act('navigate', { url: 'http://shop.test/form' })));
    const { snapshot } = await act('snapshot');
    const ref = /textbox "Your name".*?\[ref=(e\d+)\]/.exec(snapshot)?.[1];
    await act('type', { ref, text: name });
    for (const key of keys) await act('press_key', { key });
    return String(await user.at('/form').evaluate(`document.querySelector('input').value`));
  }

  await press('Ann', 'Control+a', 'Control+c');
  assert.equal(await press('', 'Control+v'), 'Ann');

  authServer.play('invalid-grant');
  gateway.play('invalid_token', 1);
  await createHarnessControl(launch())
    .call({ server: 'GATEWAY_BROKER', method: 'GET', path: '/v1/models' })
    .catch(() => {});
  await user.sees(EXPIRED);
  authServer.play('invalid-grant', 0);
  await user.clicks('登录');
  await approveSignIn('jonas');
  await user.sees('Jonas');
  assert.equal(await press('', 'Control+v'), '');
});
