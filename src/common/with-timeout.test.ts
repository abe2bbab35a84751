import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withTimeout } from './with-timeout.ts';

test('work is given up when it is silent for too long, or nobody wants it any more', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const late = new Error('late');
  const leaving = new AbortController();
  const limit = { milliseconds: 100, exceeded: () => late, signal: leaving.signal };
  let told: AbortSignal | undefined;
  const begin = () =>
    withTimeout(limit, (signal, restartTimeout) => {
      told = signal;
      setTimeout(restartTimeout, 80);
      return new Promise<never>(() => {});
    });

  const silent = begin();
  t.mock.timers.tick(80);
  t.mock.timers.tick(99);
  assert.equal(told?.aborted, false);
  t.mock.timers.tick(1);
  await assert.rejects(silent, late);
  assert.equal(told?.aborted, true);

  const unwanted = begin();
  leaving.abort(new Error('gone'));
  await assert.rejects(unwanted, /gone/);
  told = undefined;
  await assert.rejects(begin(), /gone/);
  assert.equal(told, undefined);
});
