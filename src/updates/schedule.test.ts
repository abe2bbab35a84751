import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scheduleUpdateChecks } from './schedule.ts';

const HOUR = 60 * 60_000;

test('checks within half a minute, then every six hours and after a sleep', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: 1000 * HOUR });
  let checks = 0;
  let lastCheckedAt = 0;
  let wake = () => {};
  const stop = scheduleUpdateChecks({
    check() {
      checks += 1;
      lastCheckedAt = Date.now();
    },
    lastCheckedAt: () => lastCheckedAt,
    onResume(listener) {
      wake = listener;
      return () => {
        wake = () => {};
      };
    },
    pace: 1,
  });
  const after = (milliseconds: number, expected: number) => {
    t.mock.timers.tick(milliseconds);
    assert.equal(checks, expected);
  };
  after(14_999, 0);
  after(15_001, 1);
  after(2 * HOUR, 1);
  wake();
  after(0, 1);
  after(4 * HOUR, 2);
  lastCheckedAt -= 7 * HOUR;
  wake();
  after(0, 3);
  lastCheckedAt += 24 * HOUR;
  wake();
  after(0, 4);
  stop();
  lastCheckedAt = 0;
  wake();
  after(24 * HOUR, 4);
});
