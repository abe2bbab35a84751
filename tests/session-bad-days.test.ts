import assert from 'node:assert/strict';
import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { AT_WORK } from './support/work.ts';

test('neither lost servers nor a locked key store cost a person the session', async (t) => {
  const app = await prepareApp(t);
  const { person, authServer, appServer, gateway } = app;
  authServer.play('token-59-seconds');
  app.start();
  await person.clicks('登录');
  await app.approveSignIn('mei');
  await person.sees(AT_WORK);
  await app.quit();
  authServer.play('token-59-seconds', 0);

  // Nobody looks at nothing while the app waits for them.
  const silent = [authServer, appServer, gateway];
  for (const server of silent) server.play('silent');
  const before = app.log().length;
  app.start();
  await person.sees('正在启动');
  assert.doesNotMatch(app.log().slice(before), /refresh deferred|could not pull/);
  await app.quit();
  for (const server of silent) server.play('silent', 0);

  const key = join(app.directory, 'secret-key');
  renameSync(key, `${key}.away`);
  mkdirSync(key);
  const opened = app.desktop.calls.length;
  app.start();
  await person.clicks('登录');
  await person.sees('密钥存储已锁定或不可用');
  assert.deepEqual(app.desktop.calls.slice(opened), []);
  await app.quit();
  rmSync(key, { recursive: true });
  renameSync(`${key}.away`, key);

  await authServer.stop();
  app.start();
  await person.sees('Mei Lin');
});
