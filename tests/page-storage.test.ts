import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve } from '../peers/common/listen.ts';
import { AT_WORK, startWork } from './support/work.ts';

test('what the interface stores outlives the port on which it is served', async (t) => {
  const { person, start, quit } = await startWork(t);
  const port = await person.evaluate(`
    localStorage.setItem('__proto__', '1');
    localStorage.length = 2;
    localStorage.setItem('length', '3');
    localStorage.draft = 'Dear team';
    sessionStorage.setItem('tab', '4');
    location.port`);
  assert.deepEqual(await person.evaluate('[sessionStorage.length, sessionStorage.tab]'), [1, '4']);
  assert.equal(await person.evaluate('"tab" in localStorage'), false);

  await quit();
  await serve(t, () => {}, Number(port));
  start();
  await person.sees(AT_WORK);
  assert.notEqual(await person.evaluate('location.port'), port);
  const names = ['__proto__', 'length', 'draft'];
  assert.deepEqual(
    await person.evaluate(`${JSON.stringify(names)}.map((name) => localStorage.getItem(name))`),
    ['1', '3', 'Dear team'],
  );
  const keys = await person.evaluate('Object.keys(localStorage)');
  assert.ok(Array.isArray(keys) && names.every((name) => keys.includes(name)), String(keys));
});
