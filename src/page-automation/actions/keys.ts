import type { KeyModifier, KeyPress } from '../../common/keys.ts';

/** From a key's name in lower case to what pages call it. */
const NAMED_KEYS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    enter: 'Enter',
    return: 'Enter',
    tab: 'Tab',
    escape: 'Escape',
    esc: 'Escape',
    backspace: 'Backspace',
    delete: 'Delete',
    insert: 'Insert',
    arrowup: 'ArrowUp',
    arrowdown: 'ArrowDown',
    arrowleft: 'ArrowLeft',
    arrowright: 'ArrowRight',
    home: 'Home',
    end: 'End',
    pageup: 'PageUp',
    pagedown: 'PageDown',
    space: ' ',
  }),
);

/** What is held on this system for "copy", "select all", and a new tab behind the present one. */
export const COMMAND_KEY: KeyModifier = process.platform === 'darwin' ? 'meta' : 'control';
export const DELETE_KEY: KeyPress = { key: 'Delete', modifiers: [], text: undefined };

const MODIFIER_NAMES: ReadonlyMap<string, KeyModifier> = new Map(
  Object.entries({
    shift: 'shift',
    control: 'control',
    ctrl: 'control',
    alt: 'alt',
    option: 'alt',
    meta: 'meta',
    command: 'meta',
    cmd: 'meta',
    controlormeta: COMMAND_KEY,
  }),
);

const FUNCTION_KEY = /^F([1-9]|1\d|2[0-4])$/;
const ONE_CHARACTER = /^[^\p{Cc}\p{Cs}]$/u;

/** "Enter", "a", "Shift+Tab", "Control++" … Nothing for what is no key. */
export function parseAgentKey(given: string): KeyPress | undefined {
  const plus = given.length > 1 && given.endsWith('++');
  const parts = plus ? [...given.slice(0, -2).split('+'), '+'] : given.split('+');
  const main = parts.pop() ?? '';
  const named = parts.map((name) => MODIFIER_NAMES.get(name.toLowerCase()));
  const modifiers = [...new Set(named)].filter((modifier) => modifier !== undefined);
  if (named.includes(undefined)) return undefined;

  const name = NAMED_KEYS.get(main.toLowerCase());
  const key = name ?? main;
  const types = ONE_CHARACTER.test(key);
  if (!name && !types && !FUNCTION_KEY.test(key)) return undefined;
  const isCommand = modifiers.some((modifier) => modifier !== 'shift');
  const text = key === 'Enter' ? '\r' : types ? key : undefined;
  return { key, modifiers, text: isCommand ? undefined : text };
}
