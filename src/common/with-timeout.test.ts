import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withTimeout } from './with-timeout.ts';

test('rejects after the timeout or an abort, and tells the work to stop', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const late = new Error('late');
  const caller = new AbortController();
  const limit = { milliseconds: 100, exceeded: () => late, signal: caller.signal };
  let received: AbortSignal | undefined;
  const begin = () =>
    withTimeout(limit, (signal, restartTimeout) => {
      received = signal;
      setTimeout(restartTimeout, 80);
      return new Promise<never>(() => {});
    });

  const silent = begin();
  t.mock.timers.tick(80);
  t.mock.timers.tick(99);
  assert.equal(received?.aborted, false);
  t.mock.timers.tick(1);
  await assert.rejects(silent, late);
  assert.equal(received?.aborted, true);

  const aborted = begin();
  caller.abort(new Error('gone'));
  await assert.rejects(aborted, /gone/);
  received = undefined;
  await assert.rejects(begin(), /gone/);
  assert.equal(received, undefined);
});
