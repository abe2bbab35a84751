import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('signs out or erases everything, even while the auth server is silent', async (t) => {
  const work = await startSignedInApp(t);
  const { user, authServer, gateway, directory, approveSignIn, launch, start, quit, log } = work;
  const isSignedIn = () => existsSync(join(directory, 'auth.json'));
  const harnessFolders = () => readdirSync(directory).filter((name) => name.startsWith('harness'));
  authServer.play('revoke-silent');

  await t.test('keeps the conversations at sign-out, but nothing of the account', async () => {
    const { RAVK_GATEWAY_BROKER_PORT: port, RAVK_GATEWAY_BROKER_TOKEN: token } =
      launch().environment;
    await user.clicks('退出登录');
    await user.sees('确定退出登录？');
    await user.clicks('退出登录');
    await user.sees('欢迎使用');
    assert.deepEqual([isSignedIn(), harnessFolders()], [false, ['harness']]);
    const before = gateway.requests.length;

    await user.clicks('登录');
    await approveSignIn('jonas');
    await user.sees('Jonas Berg');
    assert.doesNotMatch(await user.text(), /Mei/);
    const tokens = gateway.requests.slice(before).map(({ headers }) => headers.authorization);
    assert.ok(tokens.length > 0 && tokens.every((sent) => sent?.startsWith('Bearer jonas.')));

    // Simulates a program of the previous user's agent that still runs.
    const headers = { authorization: `Bearer ${token}` };
    const response = await fetch(`http://127.0.0.1:${port}/v1/models`, { headers });
    assert.equal(response.headers.get('x-zavro-error-code'), 'invalid_broker_token');
  });

  await t.test('keeps erased data erased, whatever the page still stores', async () => {
    for (const copy of ['pre-0.1.0', 'import-tmp', 'import-discarded-1']) {
      mkdirSync(join(directory, `harness.${copy}`, 'sessions'), { recursive: true });
    }
    await user.evaluate(`
      indexedDB.open('notes');
      sessionStorage.note = 'Dear team';
      setInterval(() => localStorage.setItem('note', Math.random()), 1);
      void ravkSession.eraseLocalData()`);
    await user.sees('永久删除这台电脑上的全部 Harness 数据？');
    await user.presses('Enter');
    await user.sees(SIGNED_IN_TEXT);
    assert.deepEqual([isSignedIn(), harnessFolders().length], [true, 4]);

    assert.match(log(), /Harness is ready/);
    // Until the app has noticed the answer, it ignores a second question.
    await eventually(() => log().includes('sign-out cancelled'));
    await user.evaluate('void ravkSession.eraseLocalData()');
    await user.clicks('清除并退出登录');
    await user.sees('欢迎使用');
    assert.equal(isSignedIn(), false);
    assert.doesNotMatch(log(), /Harness is ready/);
    await quit();
    assert.deepEqual(harnessFolders(), []);

    start();
    await user.clicks('登录');
    await approveSignIn('mei');
    await user.sees(SIGNED_IN_TEXT);
    const found = await user.evaluate(`indexedDB.databases()
      .then((stores) => [localStorage.length, sessionStorage.length, stores.length])`);
    assert.deepEqual(found, [0, 0, 0]);
  });
});
