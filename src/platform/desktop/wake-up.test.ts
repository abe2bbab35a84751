import assert from 'node:assert/strict';
import { test } from 'node:test';
import { watchForWakeUp } from './wake-up.ts';

test('reports a sleep once, and never reports a busy computer', (t) => {
  const { timers } = t.mock;
  timers.enable({ apis: ['setInterval', 'Date'] });
  let resumed = 0;
  watchForWakeUp(() => {
    resumed += 1;
  });
  const stoodStill = (seconds: number) => {
    timers.setTime(Date.now() + seconds * 1000);
    for (const _check of [1, 2, 3]) timers.tick(5000);
  };
  stoodStill(0);
  stoodStill(20);
  assert.equal(resumed, 0);
  stoodStill(31);
  assert.equal(resumed, 1);
});
