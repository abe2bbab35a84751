import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { readLaunches, setScenarios } from '../peers/harness/control.ts';
import { openPage } from '../peers/simulated-user/page-connection.ts';
import { prepareApp } from './support/app.ts';
import { isRunning } from './support/processes.ts';
import { SIGNED_IN_TEXT } from './support/signed-in-app.ts';
import { signedInData } from './support/signed-in-data.ts';
import { until } from './support/until.ts';

const ROOT = dirname(import.meta.dirname);

test('recovers from crashes of the page and of the graphics process', async (t) => {
  const app = await prepareApp(
    t,
    { ORVANE_PRESENTED_SYSTEM: 'win32', STANDIN_SCENARIO: 'record' },
    await signedInData(),
    { version: '1.4.0', updateOrigin: 'http://127.0.0.1:9' },
  );
  const { user, directory } = app;
  const home = join(directory, 'harness');
  const outbox = join(directory, 'desktop-service', 'outbox');
  mkdirSync(outbox, { recursive: true });
  for (let sequence = 0; sequence < 50; sequence += 1) {
    writeFileSync(join(outbox, `${randomUUID()}.json`), JSON.stringify({ sequence }));
  }
  const crashes = () =>
    readdirSync(outbox)
      .map((name) => JSON.parse(readFileSync(join(outbox, name), 'utf8')))
      .toSorted((a, b) => a.sequence - b.sequence);
  async function crashPage(): Promise<void> {
    const isAgentPage = (address: string) => address.startsWith('http://127.0.0.1:');
    const page = await openPage(join(directory, 'browser'), 'webview', isAgentPage);
    await page.send('Page.crash', {}).catch(() => {});
    page.close();
  }
  app.start();
  await user.sees(SIGNED_IN_TEXT);

  await t.test('reloads a crashed page, and records the crash for support', async () => {
    await crashPage();
    await until('the record', () => crashes().at(-1)?.sequence === 50);
    await user.sees(SIGNED_IN_TEXT);
    const [oldest, ...others] = crashes();
    assert.deepEqual([oldest.sequence, others.length], [1, 49]);
    const { kind, platform, message } = others.at(-1);
    assert.deepEqual([kind, platform], ['renderer-crash', 'windows']);
    assert.match(message, /^reason=crashed exitCode=\d+ url=http:\/\/127\.0\.0\.1:\d+\/$/);
  });

  await t.test('explains repeated crashes, and reloads only the page on a retry', async () => {
    const EXPLANATION = '点「重试」会重新加载窗口';
    await until('the page to be given up', async () => {
      await crashPage().catch(() => {});
      return (await user.text().catch(() => '')).includes(EXPLANATION);
    });
    await user.clicks('重试');
    await user.sees(SIGNED_IN_TEXT);
    assert.equal(readLaunches(home).length, 1);
    await app.quit();
    // Crash dumps contain what the user has typed.
    const files = [app.home, directory].flatMap((folder) =>
      readdirSync(folder, { recursive: true, encoding: 'utf8' }),
    );
    assert.deepEqual(
      files.filter((path) => path.endsWith('.dmp')),
      [],
    );
  });

  await t.test(
    'restarts with less graphics acceleration after a crash before the first page',
    async () => {
      setScenarios(home, 'record no-launch-line');
      app.start();
      await until('the harness', () => readLaunches(home).length === 2);
      setScenarios(home, 'record');
      const graphics = await until('the graphics process', () =>
        app.processes().find(({ commandLine }) => commandLine.includes('--type=gpu-process')),
      );
      process.kill(graphics.id, 'SIGSEGV');
      assert.equal(await app.ended(), 0);
      assert.equal(
        readFileSync(join(directory, 'gpu-fallback.json'), 'utf8'),
        '{"level":"sandbox-disabled","failures":0,"stableLaunches":0}',
      );

      await user.sees(SIGNED_IN_TEXT);
      const harnesses = readLaunches(home).map(({ processId }) => isRunning(processId));
      assert.deepEqual(harnesses, [false, false, true]);
      const next = app
        .processes()
        .find(({ commandLine }) => commandLine.trim().endsWith(` ${ROOT}`));
      assert.ok(next);
      assert.ok(
        app.processes().some(({ commandLine }) => / --disable-gpu-sandbox /.test(commandLine)),
      );
      process.kill(next.id);
      await until('all processes to end', () => app.processes().length === 0);
    },
  );
});
