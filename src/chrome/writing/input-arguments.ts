import { type KeyPress, modifierBits } from '../../common/keys.ts';
import { isFiniteNumber, isText } from '../../common/records.ts';
import { badRequest, parseAgentKey } from '../../page-automation/index.ts';

const MAX_KEYS = 50;
const MAX_SEQUENCE_LENGTH = 1000;
const MAX_KEY_LENGTH = 64;
const MAX_COORDINATE = 100_000;

export interface RequestedKey {
  /** Name of the key as the agent has written it. */
  readonly name: string;
  readonly press: KeyPress;
}

/** Parses a list such as "Tab Tab Enter". An unknown key is reported before the number of keys. */
export function parseKeySequence(value: unknown): readonly RequestedKey[] {
  if (!isText(value) || value.trim() === '' || value.length > MAX_SEQUENCE_LENGTH) {
    throw badRequest(
      'text must name the keys to press, separated by spaces, such as "Enter", "Tab Tab Enter" or "ctrl+a".',
    );
  }
  const keys = value
    .trim()
    .split(/\s+/)
    .map((word) => {
      const press = word.length <= MAX_KEY_LENGTH ? parseAgentKey(word) : undefined;
      if (press) return { name: word, press };
      throw badRequest(
        `"${word.slice(0, 40)}" is not a key Orvane AI can press. Use names such as Enter, Tab, Escape, ArrowDown, Backspace, a single character, or combinations such as ctrl+a or shift+Tab.`,
      );
    });
  if (keys.length > MAX_KEYS) throw badRequest(`at most ${MAX_KEYS} key presses per call`);
  return keys;
}

/** Returns the modifier keys of a click as a bit mask. */
export function parseClickModifiers(value: unknown): number {
  if (value === undefined) return 0;
  if (!isText(value) || value.length > MAX_KEY_LENGTH) {
    throw badRequest('modifiers must be text such as "shift" or "ctrl+shift"');
  }
  const press = parseAgentKey(`${value}+x`);
  if (press) return modifierBits(press.modifiers);
  throw badRequest('modifiers may combine shift, ctrl, alt and cmd, such as "ctrl+shift"');
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

export function coordinateArg(value: unknown): Point | undefined {
  if (value === undefined) return undefined;
  const isCoordinate = (at: unknown) => isFiniteNumber(at) && at >= 0 && at <= MAX_COORDINATE;
  if (Array.isArray(value) && value.length === 2 && value.every(isCoordinate)) {
    return { x: value[0], y: value[1] };
  }
  throw badRequest(
    'coordinate must be [x, y]: pixels from the top left of the visible page, as in the screenshot',
  );
}
