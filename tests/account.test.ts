import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp, type TestedApp } from './support/app.ts';
import { until } from './support/until.ts';

/** From the click on the sign-in page to the approval in the system browser. */
async function signIn(app: TestedApp, button: string, personId: string): Promise<void> {
  const opened = () =>
    app.desktop.calls.filter(({ operation }) => operation === 'open-external').length;
  const before = opened();
  await app.person.clicks(button);
  await until('the system browser', () => opened() > before);
  await app.approveSignIn(personId);
}

test('a person whose account cannot be used here is told why, and stays signed out', async (t) => {
  const app = await prepareApp(t);
  const { person, authServer, appServer } = app;
  app.start();
  let button = '登录';
  for (const [personId, notice, scenario] of [
    ['amara', '还没有加入任何组织'],
    ['noor', '同时属于多个组织'],
    ['tomas', '还没有加入任何工作区'],
    ['mei', '请先在网页端完善资料', 'profile-required'],
    ['mei', '服务器的回复这个版本读不懂', 'web-page'],
  ] as const) {
    if (scenario) appServer.play(scenario, 1);
    await signIn(app, button, personId);
    await person.sees(notice);
    button = '重新登录';
    assert.equal(existsSync(join(app.directory, 'auth.json')), false, notice);
  }
  await until(
    'each of the five to be forgotten by the auth server',
    () => authServer.requests.filter(({ path }) => path.endsWith('/revoke')).length === 5,
  );

  // A server that says nothing of the account keeps nobody out.
  appServer.play('unavailable');
  await signIn(app, button, 'mei');
  await person.sees('Mei Lin');
});

test('signing out keeps the conversations and erasing does not, even when the server is silent', async (t) => {
  const app = await prepareApp(t);
  const { person, authServer } = app;
  const home = join(app.directory, 'harness');
  app.start();
  authServer.play('revoke-silent');
  for (const [ask, question, confirm, kept] of [
    ['signOut', '确定退出登录？', '退出登录', true],
    ['eraseLocalData', '永久删除', '清除并退出登录', false],
  ] as const) {
    await signIn(app, '登录', 'mei');
    await person.sees('Juniper Works');
    await person.evaluate(`void ravkSession.${ask}()`);
    await person.sees(question);
    await person.clicks(confirm);
    await person.sees('欢迎使用');
    assert.equal(existsSync(join(app.directory, 'auth.json')), false);
    assert.equal(existsSync(home), kept);
  }
});
