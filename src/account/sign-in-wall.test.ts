import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSignInWall, STARTUP_FAILURE_PAGE } from './sign-in-wall.ts';

test('allows only the startup failure page and its actions if nobody is signed in', () => {
  const log: string[] = [];
  const wall = createSignInWall({ log: (line) => log.push(line) });
  assert.equal(wall.allows('start Harness'), true);
  assert.deepEqual(log, []);

  wall.raise();
  assert.equal(wall.allows('start Harness'), false);
  assert.equal(wall.allows('show the page', STARTUP_FAILURE_PAGE), true);
  assert.equal(wall.allows('act', { ...STARTUP_FAILURE_PAGE, action: 'retry' }), true);
  assert.equal(wall.allows('act', { ...STARTUP_FAILURE_PAGE, action: 'open:secret' }), false);
  assert.equal(log.at(-1), 'refused to act (open:…): nobody is signed in on this machine');
});
