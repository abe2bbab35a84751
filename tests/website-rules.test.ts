import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startSignedInApp } from './support/signed-in-app.ts';
import { until } from './support/until.ts';

test('keeps the website rules that the user has set in the settings', async (t) => {
  const app = await startSignedInApp(t);
  const { user } = app;
  const files = join(app.directory, 'harness/.desktop-browser/site-rules-*.json');
  const openSettings = async () => {
    await user.clicks('设置');
    await user.sees('内置浏览器的网站权限');
  };

  await openSettings();
  await user.clicks('网站，如 example.com 或 *.example.com');
  await user.types('https://shop.test');
  await user.presses('Enter');
  await user.sees('请输入网站域名');
  await user.evaluate(`document.querySelector('#websites [name=site]').select()`);
  await user.types('*.Shop.test');
  await user.presses('Enter');
  await user.sees('*.shop.test');
  await user.clicks('禁止');
  await until('the rule on the disk', () =>
    globSync(files).some((file) => readFileSync(file, 'utf8').includes('"tier":"block"')),
  );

  await app.quit();
  app.start();
  await openSettings();
  await user.sees('*.shop.test');
  const tier = await user.evaluate(`document.querySelector('#websites li :checked').value`);
  assert.equal(tier, 'block');
});
