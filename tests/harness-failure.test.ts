import assert from 'node:assert/strict';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { serve } from '../peers/common/listen.ts';
import { playScenarios, portOf, readLaunches } from '../peers/harness/control.ts';
import { prepareApp } from './support/app.ts';
import { isRunning } from './support/processes.ts';
import { until } from './support/until.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('whatever happens to the harness, a person at work gets it back', async (t) => {
  const { person, launch, harnessPlays, log, directory, home, desktop } = await startWork(t);

  await t.test('one that cannot start, shows no page or hangs keeps nobody waiting', async () => {
    const restart = () => person.evaluate('void ravkDesktop.restartHarness()');

    const folder = join(directory, 'launch-root');
    rmSync(folder, { recursive: true });
    writeFileSync(folder, 'in the way');
    await restart();
    await person.sees('没能启动');
    rmSync(folder);
    await person.clicks('重试');
    await person.sees(AT_WORK);

    harnessPlays('entry-failure ignore-sigterm');
    await restart();
    await person.sees('后台服务意外退出了');
    const stubborn = launch().processId;
    assert.ok(isRunning(stubborn), 'the page came only after the end of the process');
    // The app tries a few times by itself, and more often on a slow machine.
    harnessPlays('page-lost=99');
    await person.clicks('重试');
    await person.sees('点「重试」会重新加载窗口');
    assert.equal(isRunning(stubborn), false);
    await person.clicks('重试');
    await person.sees('重试后仍然没有成功');
    harnessPlays('');
    await person.clicks('重试');
    await person.sees(AT_WORK);

    const hanging = launch().processId;
    process.kill(hanging, 'SIGSTOP');
    await restart();
    await until('another harness', () => launch().processId !== hanging);
    await person.sees(AT_WORK);
    const operations = desktop.calls.map(({ operation }) => operation);
    assert.equal(operations.includes('show-error'), false);
    assert.doesNotMatch(log(), /browser under the app ended/);
  });

  await t.test('one whose page cannot begin is explained, and started again', async () => {
    await person.evaluate(`void Promise.reject(new Error('failed to import   LOADER entry'))`);
    await person.sees('界面没能加载完成');
    await person.clicks('重试');
    await person.sees(AT_WORK);
  });

  await t.test(
    'one that dies is explained, and a retry brings back all that was kept',
    async () => {
      await person.clicks('设置');
      await person.clicks('English');
      const settings = join(directory, 'harness', 'cordis.patch.yml');
      await until('the choice to be kept', () => existsSync(settings));
      await person.evaluate(`document.cookie = 'ravk-auth-old=1'; localStorage.note = 'mine'`);
      const first = launch();
      process.kill(first.processId, 'SIGKILL');
      await person.sees("Orvane AI Dev couldn't start");
      await person.clicks('Details');
      await person.sees('[node] Harness process exited (signal SIGKILL)');
      await person.clicks('Copy details');
      await person.sees('Copied');
      const archive = join(home, 'for support.zip');
      desktop.choose('pick-save-path', archive);
      await person.clicks('Export diagnostics');
      await person.sees(`Diagnostics saved to: ${archive}`);
      await person.clicks('Retry');
      await person.sees(AT_WORK);
      const second = launch();
      assert.equal(portOf(second), portOf(first));
      assert.notEqual(second.token, first.token);
      assert.deepEqual(await person.evaluate('[document.cookie, localStorage.note]'), ['', 'mine']);

      // The next one finds its port taken, and says late and oddly where it listens instead.
      process.kill(second.processId, 'SIGKILL');
      await person.sees("couldn't start");
      await serve(t, () => {}, portOf(second));
      harnessPlays('launch-line-on-stderr split-output late-launch-line=500 unavailable=500');
      await person.clicks('Retry');
      await person.sees(AT_WORK);
      assert.notEqual(portOf(launch()), portOf(second));
      assert.equal(await person.evaluate('localStorage.note'), 'mine');
      assert.match(log(), /is unavailable; using a temporary port/);
      for (const { token } of [first, second, launch()]) assert.equal(log().includes(token), false);
    },
  );
});

test('a failure behind the sign-in page loses neither that page nor the sign-in', async (t) => {
  const app = await prepareApp(t, { STANDIN_SCENARIO: 'entry-failure' });
  const { person } = app;
  const home = join(app.directory, 'harness');
  app.start();
  await person.sees('没能启动');
  playScenarios(home, 'record');
  await person.clicks('重试');
  await person.clicks('登录');
  await person.sees('正在浏览器中登录');

  const launch = await until('the harness behind the page', () => readLaunches(home).at(-1));
  process.kill(launch.processId, 'SIGKILL');
  await person.sees('没能启动');
  await app.approveSignIn('mei');
  await until('the sign-in', () => app.log().includes('it keeps the window'));
  await person.clicks('重试');
  await person.sees(AT_WORK);
});
