import assert from 'node:assert/strict';
import { test } from 'node:test';
import { developmentToolPollInterval } from './poll-interval.ts';

test('reads a valid poll interval, except in installed builds', () => {
  const chosen = (variable: string | undefined, packaged = false) => {
    const options = { packaged, environment: 'staging', variable } as const;
    const { intervalMs, note } = developmentToolPollInterval(options);
    return intervalMs ?? (note === undefined ? 'default' : 'ignored');
  };
  assert.deepEqual(
    [undefined, ' '].map((value) => chosen(value)),
    ['default', 'default'],
  );
  assert.deepEqual(
    [' 05000 ', '2147483647'].map((value) => chosen(value)),
    [5000, 2147483647],
  );
  for (const value of ['4999', '2147483648', '5e3', '-5000', '5000.5']) {
    assert.equal(chosen(value), 'ignored', value);
  }
  assert.equal(chosen('5000', true), 'ignored');
});
