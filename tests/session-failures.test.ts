import assert from 'node:assert/strict';
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';
import { eventually } from './support/until.ts';

test('keeps the session although servers do not respond or the keychain is locked', async (t) => {
  const app = await prepareApp(t);
  const { user, authServer, appServer, gateway } = app;
  authServer.play('token-59-seconds');
  app.start();
  await user.clicks('登录');
  await app.approveSignIn('mei');
  await user.sees(SIGNED_IN_TEXT);
  const files = join(app.directory, 'library', 'my-files', 'offline-list.json');
  await user.evaluate('ravkMyFiles.list()');
  await eventually(() => existsSync(files));
  await app.quit();
  authServer.play('token-59-seconds', 0);

  const silent = [authServer, appServer, gateway];
  for (const server of silent) server.play('silent');
  async function seesWhileTheyAreSilent(): Promise<boolean> {
    const before = app.log().length;
    app.start();
    await user.sees('正在启动');
    const waiting = !/refresh deferred|could not pull/.test(app.log().slice(before));
    await app.quit();
    return waiting;
  }
  // The window must appear before the app has stopped waiting. On a very busy machine, this may
  // fail once.
  assert.ok((await seesWhileTheyAreSilent()) || (await seesWhileTheyAreSilent()));
  for (const server of silent) server.play('silent', 0);

  const key = join(app.directory, 'secret-key');
  renameSync(key, `${key}.away`);
  mkdirSync(key);
  const opened = app.desktop.calls.length;
  app.start();
  await user.clicks('登录');
  await user.sees('系统密钥链已锁定或不可用');
  assert.deepEqual(app.desktop.calls.slice(opened), []);
  await app.quit();
  assert.ok(existsSync(files), 'the files of an unknown user must stay');
  rmSync(key, { recursive: true });
  renameSync(`${key}.away`, key);

  await authServer.stop();
  app.start();
  await user.sees('Mei Lin');
});
