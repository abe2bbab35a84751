import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KeyEquivalent, SystemName } from '../platform.ts';
import { describeKeyEquivalent, isKeyEquivalent, isPrimaryKeyShortcut } from './keys.ts';

/** Parses a key press such as "control+shift+u". */
function pressed(text: string) {
  const [key = '', ...held] = text.split('+').reverse();
  const [alt, control, meta, shift] = ['alt', 'control', 'meta', 'shift'].map((name) =>
    held.includes(name),
  );
  return { key, alt: !!alt, control: !!control, meta: !!meta, shift: !!shift };
}

test('matches a shortcut only with the system’s command key and no other modifier', () => {
  const cases: readonly (readonly [keys: string, system: SystemName, expected: boolean])[] = [
    ['control+u', 'win32', true],
    ['control+U', 'linux', true],
    ['control+shift+U', 'win32', false],
    ['control+alt+u', 'win32', false],
    ['control+meta+u', 'win32', false],
    ['control+b', 'win32', false],
    ['u', 'win32', false],
    ['meta+u', 'darwin', true],
    ['control+u', 'darwin', false],
    ['control+meta+u', 'darwin', false],
  ];
  for (const [keys, system, expected] of cases) {
    const { key, alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey } = pressed(keys);
    const keyCode = key.toUpperCase().charCodeAt(0);
    const input = { key, keyCode, altKey, ctrlKey, metaKey, shiftKey, isComposing: false };
    assert.equal(isPrimaryKeyShortcut(input, system, 'u'), expected, `${keys} on ${system}`);
    assert.equal(isPrimaryKeyShortcut({ ...input, isComposing: true }, system, 'u'), false);
    // The same key with a Russian layout.
    if (/u/i.test(key))
      assert.equal(isPrimaryKeyShortcut({ ...input, key: 'г' }, system, 'u'), expected);
  }
});

test('shows and recognizes menu shortcuts in the style of each system', () => {
  const restart: KeyEquivalent = { key: 'R', modifiers: ['primary', 'shift'] };
  const zoomIn: KeyEquivalent = { key: '+', modifiers: ['primary'] };
  const fullScreen: KeyEquivalent = { key: 'F11', modifiers: [] };
  const cases: readonly (readonly [
    wanted: KeyEquivalent,
    system: SystemName,
    text: string,
    hits: readonly string[],
    misses: readonly string[],
  ])[] = [
    [restart, 'linux', 'Ctrl+Shift+R', ['control+shift+R'], ['control+r', 'meta+shift+R']],
    [restart, 'darwin', '⇧⌘R', ['meta+shift+r'], ['control+shift+R']],
    // On many keyboards, plus and equals share a key.
    [zoomIn, 'linux', 'Ctrl++', ['control+='], ['control+-', '=', 'control+alt+=']],
    [fullScreen, 'linux', 'F11', ['F11'], ['control+F11', 'F1']],
  ];
  for (const [wanted, system, text, hits, misses] of cases) {
    assert.equal(describeKeyEquivalent(wanted, system), text);
    for (const keys of hits) assert.ok(isKeyEquivalent(wanted, pressed(keys), system), keys);
    for (const keys of misses) assert.ok(!isKeyEquivalent(wanted, pressed(keys), system), keys);
  }
  const plus = { ...pressed('control+shift'), key: '+', control: true, shift: true };
  assert.ok(isKeyEquivalent(zoomIn, plus, 'linux'));
});
