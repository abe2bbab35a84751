import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from './support/until.ts';
import { startWork } from './support/work.ts';

test('a person says in the settings where the agent may go, and it holds after a restart', async (t) => {
  const app = await startWork(t);
  const { person } = app;
  const files = join(app.directory, 'harness/.desktop-browser/site-rules-*.json');
  const openSettings = async () => {
    await person.clicks('设置');
    await person.sees('内置浏览器的网站权限');
  };

  await openSettings();
  await person.clicks('网站，如 example.com 或 *.example.com');
  await person.types('https://shop.test');
  await person.presses('Enter');
  await person.sees('这不是一个网站');
  await person.evaluate(`document.querySelector('#websites [name=site]').select()`);
  await person.types('*.Shop.test');
  await person.presses('Enter');
  await person.sees('*.shop.test');
  await person.clicks('禁止');
  await until('the rule on the disk', () =>
    globSync(files).some((file) => readFileSync(file, 'utf8').includes('"tier":"block"')),
  );

  await app.quit();
  app.start();
  await openSettings();
  await person.sees('*.shop.test');
  const tier = await person.evaluate(`document.querySelector('#websites li :checked').value`);
  assert.equal(tier, 'block');
});
