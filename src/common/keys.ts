export type KeyModifier = 'alt' | 'control' | 'meta' | 'shift';

export interface KeyPress {
  /** As in a page's own events: "Enter", "ArrowDown", "F5", "a". */
  readonly key: string;
  readonly modifiers: readonly KeyModifier[];
  /** What it types, if anything. */
  readonly text: string | undefined;
}

const MODIFIERS: Readonly<Record<KeyModifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 };

/** The numbers by which keyboards name the keys that type nothing, or not what they are called. */
const NAMED_KEYS: Readonly<Record<string, number>> = {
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

/** The held keys as one number, in the browser's events of keys and of the mouse. */
export function modifierBits(modifiers: readonly KeyModifier[]): number {
  return modifiers.reduce((sum, name) => sum | MODIFIERS[name], 0);
}

/** How the browser wants a key described, so that pages of any age understand it. */
export function describeKey(key: string, modifiers: readonly KeyModifier[]) {
  return {
    key,
    code: codeOf(key),
    windowsVirtualKeyCode: keyNumber(key),
    modifiers: modifierBits(modifiers),
  };
}

function codeOf(key: string): string {
  if (key === ' ') return 'Space';
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  if (/^\d$/.test(key)) return `Digit${key}`;
  return key.length > 1 ? key : '';
}

function keyNumber(key: string): number {
  const functionKey = /^F(\d+)$/.exec(key);
  if (functionKey) return 111 + Number(functionKey[1]);
  return NAMED_KEYS[key] ?? (/^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0);
}
