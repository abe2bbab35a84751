import assert from 'node:assert/strict';
import { appendFileSync, existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { startDownloadSite } from '../peers/download-site/main.ts';
import { prepareApp } from './support/app.ts';
import { signedInData } from './support/signed-in.ts';
import { until } from './support/until.ts';

const MACOS_TOOLS = join(import.meta.dirname, '..', 'peers', 'desktop-tools', 'macos.sh');

test('a new version arrives while somebody works, and takes the old one’s place when they say so', async (t) => {
  const site = await startDownloadSite();
  t.after(site.stop);
  site.offer('1.4.0');
  const app = await prepareApp(
    t,
    {
      ORVANE_PRESENTED_SYSTEM: 'darwin',
      ORVANE_UPDATE_PACE: '0.01',
      ORVANE_DESKTOP_TOOLS: MACOS_TOOLS,
    },
    await signedInData(),
    { version: '1.3.0', updateOrigin: site.origin },
  );
  const { person } = app;
  const data = dirname(app.directory);
  const contents = join(dirname(data), 'Orvane AI Staging.app', 'Contents');
  const downloads = join(data, 'zavro-desk-staging-updater', 'versions', '1.4.0', 'pending');

  app.start();
  await person.sees('Mei Lin');
  await person.sees('新版本 1.4.0');
  appendFileSync(join(downloads, 'Orvane-AI-1.4.0-mac.zip'), '!');
  await person.clicks('重启更新');
  // It is not what was downloaded, so nothing of the app was stopped.
  await person.clicks('重试');
  await person.sees('新版本 v1.4.0 已就绪');
  assert.ok(existsSync(join(contents, 'Resources')));

  await person.clicks('重启更新');
  assert.equal(await app.ended(), 0);
  await until('all that it started to end', () => app.processes().length === 0);
  assert.ok(existsSync(join(contents, 'archive')));
  assert.equal(existsSync(join(contents, 'Resources')), false);
  assert.doesNotMatch(app.log(), /hush/);
});
