import assert from 'node:assert/strict';
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { startDownloadSite } from '../peers/download-site/main.ts';
import { prepareApp } from './support/app.ts';
import { signedInData } from './support/signed-in-data.ts';
import { eventually, until } from './support/until.ts';

/** Record that the last run leaves if the installation of a new version was interrupted. */
const INTERRUPTED = '{ "version": "1.4.0", "code": "install-timeout" }';
const MACOS_TOOLS = join(import.meta.dirname, '..', 'peers', 'desktop-tools', 'macos.sh');

test('installs new versions, and keeps the old one if anything fails', async (t) => {
  const site = await startDownloadSite();
  t.after(site.stop);
  const app = await prepareApp(
    t,
    {
      ORVANE_PRESENTED_SYSTEM: 'darwin',
      // Checks for updates every four seconds.
      ORVANE_UPDATE_PACE: '0.0002',
      ORVANE_DESKTOP_TOOLS: MACOS_TOOLS,
    },
    await signedInData(),
    { version: '1.3.0', updateOrigin: site.origin },
  );
  const { user } = app;
  const data = dirname(app.directory);
  const contents = join(dirname(data), 'Orvane AI Staging.app', 'Contents');
  const downloads = join(data, 'zavro-desk-staging-updater', 'versions');

  await t.test(
    'reports an interrupted installation, and checks again only when the user asks',
    async () => {
      const record = join(app.directory, 'update-install-interrupted.json');
      writeFileSync(record, INTERRUPTED);
      app.start();
      await user.sees('Mei Lin');
      await user.sees('更新未完成');
      await eventually(() => app.log().includes('check skipped'));
      assert.deepEqual(site.requests, []);
      await user.clicks('重试');
      await user.clicks('我知道了');
      assert.equal(existsSync(record), false);
    },
  );

  await t.test('keeps a downloaded version although a later one arrives damaged', async () => {
    site.offer('1.4.0');
    await user.sees('新版本 1.4.0');
    site.play('damaged');
    site.offer('1.5.0');
    await eventually(() =>
      app.log().includes('version 1.4.0 stays ready: the later version ended'),
    );
    await user.sees('新版本 1.4.0');
  });

  await t.test('does not install a file that was changed after the download', async () => {
    appendFileSync(join(downloads, '1.4.0', 'pending', 'Orvane-AI-1.4.0-mac.zip'), '!');
    await user.clicks('重启更新');
    await user.sees('更新未完成');
    assert.equal(await user.evaluate('fetch("/").then(({ ok }) => ok)'), true);
    assert.ok(existsSync(join(contents, 'Resources')));
  });

  await t.test('installs the new version when the user restarts the app', async () => {
    site.play('damaged', 0);
    await user.clicks('重试');
    await user.sees('新版本 v1.5.0 已就绪');
    await user.clicks('重启更新');
    assert.equal(await app.ended(), 0);
    await until('all processes to end', () => app.processes().length === 0);
    const { version } = JSON.parse(
      readFileSync(join(contents, 'Resources', 'app', 'package.json'), 'utf8'),
    );
    assert.equal(version, '1.5.0');
    assert.doesNotMatch(app.log(), /hush/);
  });
});

test('offers the complete installer on Windows after an interrupted installation', async (t) => {
  const app = await prepareApp(
    t,
    { ORVANE_PRESENTED_SYSTEM: 'win32', ORVANE_DESKTOP_TOOLS: 'true' },
    await signedInData(),
    { version: '1.3.0', updateOrigin: 'http://127.0.0.1:9' },
  );
  writeFileSync(join(app.directory, 'update-install-interrupted.json'), INTERRUPTED);
  app.start();
  await app.user.clicks('下载完整安装包');
  await eventually(() => /download page: opened .*win-x64\.exe/.test(app.log()));
});
