import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { until } from './support/until.ts';

test('tells users whose account cannot be used here why, and keeps them signed out', async (t) => {
  const app = await prepareApp(t);
  const { user, authServer, appServer } = app;
  app.start();
  let button = '登录';
  for (const [personId, notice, scenario] of [
    ['amara', '还没有加入任何组织'],
    ['noor', '同时属于多个组织'],
    ['tomas', '还没有加入任何工作区'],
    ['mei', '请先在网页端完善资料', 'profile-required'],
    ['mei', '服务器的回复这个版本读不懂', 'unknown-format'],
  ] as const) {
    if (scenario) appServer.play(scenario, 1);
    await user.clicks(button);
    await app.approveSignIn(personId);
    await user.sees(notice);
    button = '重新登录';
    assert.equal(existsSync(join(app.directory, 'auth.json')), false, notice);
  }
  await until(
    'the auth server to revoke all five sign-ins',
    () => authServer.requests.filter(({ path }) => path.endsWith('/revoke')).length === 5,
  );

  // If the workspace check fails for other reasons, the user may still sign in.
  appServer.play('unavailable');
  await user.clicks(button);
  await app.approveSignIn('mei');
  await user.sees('Mei Lin');
});
