import type { KeyModifier } from '../../common/keys.ts';
import type { KeyEquivalent, SystemName } from '../platform.ts';

/** A pressed key by its name from `shortcutKeyOf`, and the modifiers that were held. */
export interface PressedKey extends Readonly<Record<KeyModifier, boolean>> {
  readonly key: string;
}

/** The relevant properties of a page's keyboard event. */
export interface KeyInput {
  readonly key: string;
  /** The virtual key code of Windows, which browsers use on all systems. */
  readonly keyCode: number;
  readonly isComposing: boolean;
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}

/** Ordered as each system writes them. */
const MAC_SIGNS = { control: '⌃', alt: '⌥', shift: '⇧', meta: '⌘' } as const;
const NAMES = { control: 'Ctrl+', meta: 'Super+', alt: 'Alt+', shift: 'Shift+' } as const;

/**
 * Returns the key that a shortcut means. With Cyrillic and other layouts, that is the Latin letter
 * that the system assigns to the key.
 */
export function shortcutKeyOf({ key, keyCode }: Pick<KeyInput, 'key' | 'keyCode'>): string {
  const latin = String.fromCharCode(keyCode);
  const isOtherLetter = /^[^\0-\x7f]$/.test(key) && /^[A-Z]$/.test(latin);
  return isOtherLetter ? latin.toLowerCase() : key;
}

/** Returns whether the key was pressed with the command key and no other modifier. */
export function isPrimaryKeyShortcut(input: KeyInput, system: SystemName, key: string): boolean {
  if (input.isComposing || input.shiftKey || input.altKey) return false;
  const [held, other] =
    system === 'darwin' ? [input.metaKey, input.ctrlKey] : [input.ctrlKey, input.metaKey];
  return held && !other && shortcutKeyOf(input).toLowerCase() === key.toLowerCase();
}

/** Returns the text that menus show for a shortcut, such as "Ctrl+Shift+R". */
export function describeKeyEquivalent(shortcut: KeyEquivalent, system: SystemName): string {
  const modifiers = modifiersOf(shortcut, system);
  const signs = Object.entries(system === 'darwin' ? MAC_SIGNS : NAMES)
    .filter(([name]) => modifiers.some((modifier) => modifier === name))
    .map(([, sign]) => sign);
  return signs.join('') + shortcut.key;
}

export function isKeyEquivalent(
  shortcut: KeyEquivalent,
  pressed: PressedKey,
  system: SystemName,
): boolean {
  const modifiers = modifiersOf(shortcut, system);
  // Depending on the keyboard layout, a sign may require Shift, and plus is often above the equals
  // sign.
  const sign = /^\W$/.test(shortcut.key);
  const key = sign && pressed.key === '=' ? '+' : pressed.key;
  return (
    key.toLowerCase() === shortcut.key.toLowerCase() &&
    (['alt', 'control', 'meta', 'shift'] as const).every(
      (name) => (sign && name === 'shift') || pressed[name] === modifiers.includes(name),
    )
  );
}

function modifiersOf({ modifiers }: KeyEquivalent, system: SystemName): readonly KeyModifier[] {
  const primary = system === 'darwin' ? 'meta' : 'control';
  return modifiers.map((name) => (name === 'primary' ? primary : name));
}
