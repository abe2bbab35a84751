import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('the next person meets nothing of the account before theirs', async (t) => {
  const { person, gateway, approveSignIn, launch } = await startWork(t);
  const { RAVK_GATEWAY_BROKER_PORT: port, RAVK_GATEWAY_BROKER_TOKEN: token } = launch().environment;
  await person.clicks('退出登录');
  await person.sees('确定退出登录？');
  await person.clicks('退出登录');
  await person.sees('欢迎使用');
  const before = gateway.requests.length;

  await person.clicks('登录');
  await approveSignIn('jonas');
  await person.sees('Jonas Berg');
  assert.doesNotMatch(await person.text(), /Mei/);
  const tokens = gateway.requests.slice(before).map(({ headers }) => headers.authorization);
  assert.ok(tokens.length > 0 && tokens.every((token) => token?.startsWith('Bearer jonas.')));

  // A program that the former person's agent has left behind.
  const headers = { authorization: `Bearer ${token}` };
  const answer = await fetch(`http://127.0.0.1:${port}/v1/models`, { headers });
  assert.equal(answer.headers.get('x-zavro-error-code'), 'invalid_broker_token');
});

test('what was erased stays erased, whatever the page still stores', async (t) => {
  const { person, directory, start, approveSignIn, quit } = await startWork(t);
  const harnessFolders = () => readdirSync(directory).filter((name) => name.startsWith('harness'));
  for (const copy of ['pre-0.1.0', 'import-tmp', 'import-discarded-1']) {
    mkdirSync(join(directory, `harness.${copy}`, 'sessions'), { recursive: true });
  }
  await person.evaluate(`
    indexedDB.open('notes');
    sessionStorage.note = 'Dear team';
    setInterval(() => localStorage.setItem('draft', Math.random()), 1);
    void ravkSession.eraseLocalData()`);
  await person.sees('永久删除这台电脑上的全部 Harness 数据？');
  await person.presses('Enter');
  await person.sees(AT_WORK);
  assert.equal(harnessFolders().length, 4);

  await person.evaluate('void ravkSession.eraseLocalData()');
  await person.clicks('清除并退出登录');
  await person.sees('欢迎使用');
  await quit();
  assert.deepEqual(harnessFolders(), []);

  start();
  await person.clicks('登录');
  await approveSignIn('jonas');
  await person.sees(AT_WORK);
  const found = await person.evaluate(`indexedDB.databases()
    .then((stores) => [localStorage.length, sessionStorage.length, stores.length])`);
  assert.deepEqual(found, [0, 0, 0]);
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
    await person.clicks('登录');
    await app.approveSignIn('mei');
    await person.sees(AT_WORK);
    await person.evaluate(`void ravkSession.${ask}()`);
    await person.sees(question);
    await person.clicks(confirm);
    await person.sees('欢迎使用');
    assert.equal(existsSync(join(app.directory, 'auth.json')), false);
    assert.equal(existsSync(home), kept);
  }
});
