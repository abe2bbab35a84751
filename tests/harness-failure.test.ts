import assert from 'node:assert/strict';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { serveForTest } from '../peers/common/listen.ts';
import { launchPort, readLaunches, setScenarios } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { isRunning } from './support/processes.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('brings back the harness after every kind of failure', async (t) => {
  const { user, launch, harnessPlays, log, directory, home, desktop } = await startSignedInApp(t);

  await t.test('replaces a harness that cannot start, shows no page or hangs', async () => {
    const restart = () => user.evaluate('void ravkDesktop.restartHarness()');

    harnessPlays('page-refused=1');
    await restart();
    await until('another harness', () => readLaunches(join(directory, 'harness')).length > 1);
    await user.sees(SIGNED_IN_TEXT);
    // Otherwise each later harness would refuse its page, too, and the app would stop reloading it.
    harnessPlays('');

    const folder = join(directory, 'launch-root');
    rmSync(folder, { recursive: true });
    writeFileSync(folder, 'in the way');
    await restart();
    await user.sees('没能启动');
    rmSync(folder);
    await user.clicks('重试');
    await user.sees(SIGNED_IN_TEXT);

    harnessPlays('entry-failure ignore-sigterm');
    await restart();
    await user.sees('后台服务意外退出了');
    const stubborn = launch().processId;
    assert.ok(isRunning(stubborn), 'the page came only after the end of the process');
    // The app tries several times by itself, and more often on a slow machine.
    harnessPlays('page-lost=99');
    await user.clicks('重试');
    await user.sees('点「重试」会重新加载窗口');
    assert.equal(isRunning(stubborn), false);
    await user.clicks('重试');
    await user.sees('重试后仍然没有成功');
    harnessPlays('');
    await user.clicks('重试');
    await user.sees(SIGNED_IN_TEXT);

    const hanging = launch().processId;
    process.kill(hanging, 'SIGSTOP');
    await restart();
    await until('another harness', () => launch().processId !== hanging);
    await user.sees(SIGNED_IN_TEXT);
    const operations = desktop.calls.map(({ operation }) => operation);
    assert.equal(operations.includes('show-error'), false);
    assert.doesNotMatch(log(), /browser under the app ended/);
  });

  await t.test('explains a page that cannot start, and starts the harness again', async () => {
    await user.evaluate(`void Promise.reject(new Error('failed to import   LOADER entry'))`);
    await user.sees('界面没能加载完成');
    await user.clicks('重试');
    await user.sees(SIGNED_IN_TEXT);
  });

  await t.test("explains a crash, and keeps the user's data through a retry", async () => {
    await user.clicks('设置');
    await user.clicks('English');
    const settings = join(directory, 'harness', 'cordis.patch.yml');
    await until('the choice to be kept', () => existsSync(settings));
    await user.evaluate(`document.cookie = 'ravk-auth-old=1'; localStorage.note = 'mine'`);
    const first = launch();
    process.kill(first.processId, 'SIGKILL');
    await user.sees("Orvane AI Dev couldn't start");
    await user.clicks('Details');
    await user.sees('[node] Harness process exited (signal SIGKILL)');
    await user.clicks('Copy details');
    await user.sees('Copied');
    const archive = join(home, 'for support.zip');
    desktop.choose('pick-save-path', archive);
    await user.clicks('Export diagnostics');
    await user.sees(`Diagnostics saved to: ${archive}`);
    await user.clicks('Retry');
    await user.sees(SIGNED_IN_TEXT);
    const second = launch();
    assert.equal(launchPort(second), launchPort(first));
    assert.notEqual(second.token, first.token);
    assert.deepEqual(await user.evaluate('[document.cookie, localStorage.note]'), ['', 'mine']);

    // The next harness finds its port taken, and prints its address late and in pieces.
    process.kill(second.processId, 'SIGKILL');
    await user.sees("couldn't start");
    await serveForTest(t, () => {}, launchPort(second));
    harnessPlays('launch-line-on-stderr split-output late-launch-line=500 unavailable=500');
    await user.clicks('Retry');
    await user.sees(SIGNED_IN_TEXT);
    assert.notEqual(launchPort(launch()), launchPort(second));
    assert.equal(await user.evaluate('localStorage.note'), 'mine');
    assert.match(log(), /is unavailable; using a temporary port/);
    for (const { token } of [first, second, launch()]) assert.equal(log().includes(token), false);
  });
});

test('keeps the sign-in page and the sign-in when the harness fails behind it', async (t) => {
  const app = await prepareApp(t, { STANDIN_SCENARIO: 'entry-failure' });
  const { user } = app;
  const home = join(app.directory, 'harness');
  app.start();
  await user.sees('没能启动');
  setScenarios(home, 'record');
  await user.clicks('重试');
  await user.clicks('登录');
  await user.sees('正在浏览器中登录');

  const launch = await until('the harness behind the page', () => readLaunches(home).at(-1));
  process.kill(launch.processId, 'SIGKILL');
  await user.sees('没能启动');
  await app.approveSignIn('mei');
  await until('the sign-in', () => app.log().includes('it keeps the window'));
  await user.clicks('重试');
  await user.sees(SIGNED_IN_TEXT);
});
