import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseAgentKey } from './keys.ts';
import { submitMode } from './write-target.ts';

test('parses keys by any of their names', () => {
  const cases: readonly (readonly [name: string, key: string | undefined, ...more: unknown[]])[] = [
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
  for (const [name, key, text, modifiers] of cases) {
    const press = parseAgentKey(name);
    assert.equal(press?.key, key, name);
    if (press) assert.deepEqual([press.text, press.modifiers.join(' ')], [text, modifiers], name);
  }
  assert.equal(submitMode('press_key', { key: 'ControlOrMeta+Enter' }), 'ctrl-enter');
});
