export type KeyModifier = 'alt' | 'control' | 'meta' | 'shift';

export interface KeyPress {
  /** Value of `KeyboardEvent.key`, such as "Enter", "ArrowDown", "F5" or "a". */
  readonly key: string;
  readonly modifiers: readonly KeyModifier[];
  /** Text that the key press types, if any. */
  readonly text: string | undefined;
}

const MODIFIERS: Readonly<Record<KeyModifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 };

/** Windows virtual key codes that cannot be computed from the key's name. */
const VIRTUAL_KEY_CODES: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
};

/** Returns the modifiers as a bit mask, as in the browser's key and mouse events. */
export function modifierBits(modifiers: readonly KeyModifier[]): number {
  return modifiers.reduce((sum, name) => sum | MODIFIERS[name], 0);
}

/** Returns the members of a browser key event. Old pages read only the virtual key code. */
export function describeKey(key: string, modifiers: readonly KeyModifier[]) {
  return {
    key,
    code: physicalKeyCode(key),
    windowsVirtualKeyCode: virtualKeyCode(key),
    modifiers: modifierBits(modifiers),
  };
}

/** Returns the key that types the end of the text. Undefined for an empty text. */
export function lastKeyOf(text: string): string | undefined {
  return [...text.slice(-2)].at(-1);
}

/**
 * Signs on the keys of a US keyboard, with and without Shift. Those on the number keys are left out:
 * with the key code of "5", older fields would take "%" for a digit.
 */
const SIGN_KEYS: readonly (readonly [signs: string, code: string, virtualKeyCode: number])[] = [
  [';:', 'Semicolon', 186],
  ['=+', 'Equal', 187],
  [',<', 'Comma', 188],
  ['-_', 'Minus', 189],
  ['.>', 'Period', 190],
  ['/?', 'Slash', 191],
  ['`~', 'Backquote', 192],
  ['[{', 'BracketLeft', 219],
  ['\\|', 'Backslash', 220],
  [']}', 'BracketRight', 221],
  ['\'"', 'Quote', 222],
];

function signKeyOf(key: string) {
  return key.length === 1 ? SIGN_KEYS.find(([signs]) => signs.includes(key)) : undefined;
}

function physicalKeyCode(key: string): string {
  if (key === ' ') return 'Space';
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  if (/^\d$/.test(key)) return `Digit${key}`;
  return signKeyOf(key)?.[1] ?? (key.length > 1 ? key : '');
}

function virtualKeyCode(key: string): number {
  const functionKey = /^F(\d+)$/.exec(key);
  if (functionKey) return 111 + Number(functionKey[1]);
  if (/^[a-z\d]$/i.test(key)) return key.toUpperCase().charCodeAt(0);
  return VIRTUAL_KEY_CODES[key] ?? signKeyOf(key)?.[2] ?? 0;
}
