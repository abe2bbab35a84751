import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { test } from 'node:test';
import { prepareApp } from './support/app.ts';

test('what the interface stores outlives the port on which it is served', async (t) => {
  const app = await prepareApp(t);
  const { person } = app;
  app.start();
  await person.clicks('登录');
  await person.sees('正在浏览器中登录');
  await app.approveSignIn('mei');
  await person.sees('Juniper Works');
  const port = await person.evaluate(`
    localStorage.setItem('__proto__', '1');
    localStorage.length = 2;
    localStorage.setItem('length', '3');
    localStorage.draft = 'Dear team';
    sessionStorage.setItem('tab', '4');
    location.port`);
  assert.deepEqual(await person.evaluate('[sessionStorage.length, sessionStorage.tab]'), [1, '4']);
  assert.equal(await person.evaluate('"tab" in localStorage'), false);

  await app.quit();
  const neighbour = createServer().listen(Number(port), '127.0.0.1');
  t.after(() => neighbour.close());
  await once(neighbour, 'listening');
  app.start();
  await person.sees('Juniper Works');
  assert.notEqual(await person.evaluate('location.port'), port);
  const names = ['__proto__', 'length', 'draft'];
  assert.deepEqual(
    await person.evaluate(`${JSON.stringify(names)}.map((name) => localStorage.getItem(name))`),
    ['1', '3', 'Dear team'],
  );
  const keys = await person.evaluate('Object.keys(localStorage)');
  assert.ok(Array.isArray(keys) && names.every((name) => keys.includes(name)), String(keys));
});
