import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serveForTest } from '../peers/common/listen.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from './support/signed-in-app.ts';

test("keeps the data of the agent's page when its port changes", async (t) => {
  const { user, start, quit } = await startSignedInApp(t);
  const port = await user.evaluate(`
    localStorage.setItem('__proto__', '1');
    localStorage.length = 2;
    localStorage.setItem('length', '3');
    localStorage.note = 'Dear team';
    sessionStorage.setItem('tab', '4');
    location.port`);
  assert.deepEqual(await user.evaluate('[sessionStorage.length, sessionStorage.tab]'), [1, '4']);
  assert.equal(await user.evaluate('"tab" in localStorage'), false);

  await quit();
  await serveForTest(t, () => {}, Number(port));
  start();
  await user.sees(SIGNED_IN_TEXT);
  assert.notEqual(await user.evaluate('location.port'), port);
  const names = ['__proto__', 'length', 'note'];
  assert.deepEqual(
    await user.evaluate(`${JSON.stringify(names)}.map((name) => localStorage.getItem(name))`),
    ['1', '3', 'Dear team'],
  );
  const keys = await user.evaluate('Object.keys(localStorage)');
  assert.ok(Array.isArray(keys) && names.every((name) => keys.includes(name)), String(keys));
});
