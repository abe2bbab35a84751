import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseAgentKey } from './keys.ts';
import { submitMode } from './write-target.ts';

test('a key has one meaning, by whatever name it is called', () => {
  const cases: readonly (readonly [given: string, key: string | undefined, ...more: unknown[]])[] =
    [
      ['Enter', 'Enter', '\r', ''],
      ['return', 'Enter', '\r', ''],
      ['ctrl+Shift+ArrowDown', 'ArrowDown', undefined, 'control shift'],
      ['Shift+a', 'a', 'a', 'shift'],
      ['Control+a', 'a', undefined, 'control'],
      ['cmd+Command+space', ' ', undefined, 'meta'],
      [' ', ' ', ' ', ''],
      ['é', 'é', 'é', ''],
      ['😀', '😀', '😀', ''],
      ['Meta++', '+', undefined, 'meta'],
      ['F24', 'F24', undefined, ''],
      ...['', '+', '++', 'f5', 'F25', 'ab', 'Hyper+a', 'a+', '\n'].map(
        (key) => [key, undefined] as const,
      ),
    ];
  for (const [given, key, text, modifiers] of cases) {
    const press = parseAgentKey(given);
    assert.equal(press?.key, key, given);
    if (press) assert.deepEqual([press.text, press.modifiers.join(' ')], [text, modifiers], given);
  }
  assert.equal(submitMode('press_key', { key: 'ControlOrMeta+Enter' }), 'ctrl-enter');
});
