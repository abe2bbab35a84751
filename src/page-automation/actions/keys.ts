import type { KeyModifier, KeyPress } from '../../common/keys.ts';

/** Maps key names in lower case to the values of `KeyboardEvent.key`. */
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

/** The modifier for shortcuts on this operating system, such as copy and "select all". */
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

/**
 * Parses for example "Enter", "a", "Shift+Tab" or "Control++". Returns undefined for an unknown
 * key.
 */
export function parseAgentKey(name: string): KeyPress | undefined {
  const isPlusKey = name.length > 1 && name.endsWith('++');
  const parts = isPlusKey ? [...name.slice(0, -2).split('+'), '+'] : name.split('+');
  const main = parts.pop() ?? '';
  const named = parts.map((part) => MODIFIER_NAMES.get(part.toLowerCase()));
  const modifiers = [...new Set(named)].filter((modifier) => modifier !== undefined);
  if (named.includes(undefined)) return undefined;

  const namedKey = NAMED_KEYS.get(main.toLowerCase());
  const key = namedKey ?? main;
  const isCharacter = ONE_CHARACTER.test(key);
  if (!namedKey && !isCharacter && !FUNCTION_KEY.test(key)) return undefined;
  const isCommand = modifiers.some((modifier) => modifier !== 'shift');
  const text = key === 'Enter' ? '\r' : isCharacter ? key : undefined;
  return { key, modifiers, text: isCommand ? undefined : text };
}
