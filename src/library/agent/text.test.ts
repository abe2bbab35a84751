import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyEdits } from './text.ts';

test('finds the only match in a repetitive text', () => {
  const cases = [
    ['aabaaab', 'aaab', 'aabX'],
    ['abababc', 'ababc', 'abX'],
    ['ababab', 'abab', 'edit-not-unique'],
    ['aaa', 'aaaa', 'edit-not-found'],
  ] as const;
  for (const [text, oldText, wanted] of cases) {
    const result = applyEdits(text, [{ oldText, newText: 'X' }]);
    assert.equal(result.kind === 'ok' ? result.text : result.kind, wanted);
  }
  const half = 'a'.repeat(100_000);
  const { user: before } = process.cpuUsage();
  const edits = [{ oldText: `${half}b${half}`, newText: '' }];
  assert.equal(applyEdits(half.repeat(6), edits).kind, 'edit-not-found');
  assert.ok(process.cpuUsage().user - before < 1_000_000);
});
