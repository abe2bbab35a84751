import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHarnessControl, launchPort } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('restores the window and its page after the browser has crashed', async (t) => {
  const app = await prepareApp(t);
  app.start();
  await app.user.clicks('登录');
  await app.user.sees('正在浏览器中登录');

  app.killBrowser();
  await until('its loss to be noticed', () => app.log().includes('starting it again'));
  await app.user.sees('正在浏览器中登录');
  await app.approveSignIn('mei');
  await app.user.sees(SIGNED_IN_TEXT);
});

test('opens the window for a harness that became ready without a browser, once per minute', async (t) => {
  const app = await startSignedInApp(t);
  const { user, launch, killBrowser } = app;
  const before = launch().token;
  app.harnessPlays('no-launch-line');
  await user.evaluate('void ravkDesktop.restartHarness()');
  await until('the next harness', () => launch().token !== before);
  killBrowser();
  await until('its loss to be noticed', () => app.log().includes('starting it again'));
  const address = `http://127.0.0.1:${launchPort(launch())}/?token=${launch().token}`;
  await createHarnessControl(launch()).print('stdout', `ravk web: ${address}`);
  await user.sees(SIGNED_IN_TEXT);

  killBrowser();
  assert.equal(await app.ended(), 1);
  assert.equal(app.desktop.calls.at(-1)?.operation, 'show-error');
  await app.quit();
});
