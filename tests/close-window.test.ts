import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { suite, test } from 'node:test';
import { prepareApp, type TestedApp } from './support/app.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';

suite('keeps the user signed in across restarts', { concurrency: true }, () => {
  test('on Linux, closing the window quits the app', async (t) => {
    const app = await prepareApp(t);
    app.start();
    await signIn(app);
    // Web sites, dates and forms use the language of the app, not that of the system.
    assert.equal(await app.user.evaluate('navigator.language'), 'zh-CN');
    assert.equal(statSync(join(app.directory, 'auth.json')).mode & 0o777, 0o600);
    await app.user.closesWindow();
    assert.equal(await app.ended(), 0);
    await restartSignedIn(app);

    // The menu already works while the app waits for a server.
    await app.quit();
    const before = app.log().length;
    app.gateway.play('silent', 1);
    app.start();
    await app.user.sees('正在启动');
    await app.user.opensMenu();
    await app.user.clicks('重启智能体');
    await app.user.sees(SIGNED_IN_TEXT);
    assert.match(app.log().slice(before), /could not pull the model catalog/);
  });

  test('on Windows, the app keeps running without a window, and shows it after a link, a start or a sign-in', async (t) => {
    const app = await prepareApp(t, { ORVANE_PRESENTED_SYSTEM: 'win32' });
    const { user } = app;
    app.start();
    await user.sees('登录');
    await closeAndStartAgain(app, '登录', 'ORVANEAI-DEV://x/y?z=1');
    await signIn(app, async () => {
      await user.closesWindow();
      await user.seesNothing();
    });
    await closeAndStartAgain(app, SIGNED_IN_TEXT);
    await restartSignedIn(app);
  });

  test('on macOS, the app keeps running without a window, and opens one at the next start', async (t) => {
    const app = await prepareApp(t, { ORVANE_PRESENTED_SYSTEM: 'darwin' });
    app.start();
    await signIn(app);
    await closeAndStartAgain(app, SIGNED_IN_TEXT);
    await restartSignedIn(app);
    const agent = app.processes().find(({ commandLine }) => commandLine.includes('ravk.js'));
    assert.ok(agent);
    process.kill(agent.id, 'SIGKILL');
    await app.user.sees('没能启动');
    await closeAndStartAgain(app, '没能启动');
  });
});

async function signIn(app: TestedApp, meanwhile = async () => {}): Promise<void> {
  await app.user.clicks('登录');
  await app.user.sees('正在浏览器中登录');
  await meanwhile();
  await app.approveSignIn('mei');
  await app.user.sees(SIGNED_IN_TEXT);
}

async function restartSignedIn(app: TestedApp): Promise<void> {
  await app.quit();
  app.start();
  await app.user.sees(SIGNED_IN_TEXT);
  const signIns = app.authServer.requests.filter(({ path }) => path.endsWith('/flows'));
  assert.equal(signIns.length, 1);
}

async function closeAndStartAgain(
  { user, startAgain }: TestedApp,
  page: string,
  link?: string,
): Promise<void> {
  await user.closesWindow();
  await user.seesNothing();
  await startAgain(link);
  await user.sees(page);
}
