import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';
import { AT_WORK } from './support/work.ts';

test('a person signs in, quits, and is still signed in the next day', {
  concurrency: true,
}, async (t) => {
  const systems = ['darwin', 'win32', 'linux'].map((system) =>
    t.test(`presented as ${system}`, async (t) => {
      const app = await prepareApp(t, { ORVANE_PRESENTED_SYSTEM: system });
      const { person, authServer } = app;
      app.start();
      await person.clicks('登录');
      await person.sees('正在浏览器中登录');
      await app.approveSignIn('mei');
      await person.sees(AT_WORK);
      // What web sites, dates and forms go by is the app's language, not the system's.
      assert.equal(await person.evaluate('navigator.language'), 'zh-CN');
      assert.equal(statSync(join(app.directory, 'auth.json')).mode & 0o777, 0o600);
      await app.quit();

      const signIns = () => authServer.requests.filter(({ path }) => path.endsWith('/flows'));
      assert.equal(signIns().length, 1);
      app.start();
      await person.sees(AT_WORK);
      assert.equal(signIns().length, 1);
    }),
  );
  await Promise.all(systems);
});
