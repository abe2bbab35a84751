import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDownloadSite } from '../peers/download-site/main.ts';
import { prepareApp } from './support/app.ts';
import { signedInData } from './support/signed-in.ts';

test('a new version arrives while somebody works', async (t) => {
  const site = await startDownloadSite();
  t.after(site.stop);
  site.offer('1.4.0');
  const app = await prepareApp(
    t,
    { ORVANE_PRESENTED_SYSTEM: 'win32', ORVANE_UPDATE_PACE: '0.01' },
    await signedInData(),
    { version: '1.3.0', updateOrigin: site.origin },
  );
  app.start();
  await app.person.sees('Mei Lin');
  await app.person.sees('新版本 1.4.0');
  assert.doesNotMatch(app.log(), /hush/);
});
