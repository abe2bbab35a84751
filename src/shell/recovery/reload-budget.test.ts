import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRendererReloadBudget } from './reload-budget.ts';

test('allows three reloads, five seconds apart, and starts again after twenty seconds', () => {
  const budget = createRendererReloadBudget();
  const taken = (times: readonly number[]) => times.map((time) => budget.take(time));
  assert.deepEqual(taken([0, 4999, 6000, 12_000, 18_000]), [true, false, true, true, false]);
  assert.deepEqual([budget.used(19_999), budget.used(20_000)], [3, 0]);
  assert.deepEqual(taken([21_000, 22_000]), [true, false]);
  budget.reset();
  assert.equal(budget.take(22_001), true);
});
