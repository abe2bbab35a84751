import type { KeyModifier } from '../../../common/keys.ts';
import type { InterceptedKey } from '../bridge-channel.ts';

const MODIFIERS: readonly (readonly [KeyModifier, sign: string])[] = [
  ['alt', 'Alt'],
  ['control', 'Control'],
  ['meta', 'Meta'],
  ['shift', 'Shift'],
];
/** Without another word for so long, there is nobody any more to whom keys could be told. */
const LONGEST_KEEPING = 3000;

/**
 * While the program has the keyboard for an input of its own, a person's keys go to the process, and no
 * page hears of them. Registered before any script of the page.
 */
export function interceptUserKeys(tell: (stray: InterceptedKey) => void) {
  let kept = false;
  let expected: string[] = [];
  let isElsewhere = false;
  /** Of the expected ones, until they come up. */
  const down = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isExpected = ({ type, key }: KeyboardEvent) => {
    if (type === 'keyup') return down.delete(key) || expected.includes(key);
    if (expected[0] !== key) return false;
    expected.shift();
    down.add(key);
    return true;
  };
  const keep = (event: KeyboardEvent) => {
    // What an input method takes cannot be pressed again.
    if (!kept || !event.isTrusted || event.key === 'Process' || isExpected(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'keydown') tell(toInterceptedKey(event));
  };
  /** The program's text comes without a key, and those of a person are kept. */
  const refuse = (event: InputEvent) => {
    if (!kept || !isElsewhere || !event.isTrusted || event.inputType !== 'insertText') return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('beforeinput', refuse, { capture: true });
  addEventListener('keydown', keep, { capture: true });
  addEventListener('keyup', keep, { capture: true });

  /** All but those that the program sends, in their order; without any, it sends its input elsewhere. */
  return (keeps: boolean, ownKeys?: readonly string[]): void => {
    clearTimeout(timer);
    if (keeps)
      timer = setTimeout(() => {
        kept = false;
      }, LONGEST_KEEPING);
    kept = keeps;
    expected = [...(ownKeys ?? [])];
    isElsewhere = ownKeys === undefined;
  };
}

export function toInterceptedKey(event: KeyboardEvent): InterceptedKey {
  const { key, timeStamp } = event;
  const modifiers = MODIFIERS.filter(([, sign]) => event.getModifierState(sign)).map(
    ([name]) => name,
  );
  const isCommand =
    !event.getModifierState('AltGraph') && modifiers.some((modifier) => modifier !== 'shift');
  const text = key === 'Enter' ? '\r' : [...key].length === 1 ? key : undefined;
  const at = performance.timeOrigin + timeStamp;
  return { key: { key, modifiers, text: isCommand ? undefined : text }, at };
}
