import assert from 'node:assert/strict';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { until } from './support/until.ts';

test('closing the only window ends the app', async (t) => {
  const app = await prepareApp(t);
  app.start();
  await app.person.sees('登录');
  await app.person.closesWindow();
  assert.equal(await app.ended(), 0);
});

test('on Windows a closed window only hides, and comes back after the sign-in', async (t) => {
  const app = await prepareApp(t, { ORVANE_PRESENTED_SYSTEM: 'win32' });
  app.start();
  await app.person.clicks('登录');
  await app.person.sees('正在浏览器中登录');
  await app.person.closesWindow();
  await app.approveSignIn('mei');
  await app.person.sees('Juniper Works');
});

test('a lost browser comes back with the page that was shown', async (t) => {
  const app = await prepareApp(t);
  app.start();
  await app.person.clicks('登录');
  await app.person.sees('正在浏览器中登录');

  app.killBrowser();
  await until('its loss to be noticed', () => app.log().includes('starting it again'));
  await app.person.sees('正在浏览器中登录');
  await app.approveSignIn('mei');
  await app.person.sees('Juniper Works');
});
