import type { KeyModifier } from '../../../common/keys.ts';
import type { InterceptedKey } from '../bridge-channel.ts';

const MODIFIER_NAMES: readonly (readonly [KeyModifier, sign: string])[] = [
  ['alt', 'Alt'],
  ['control', 'Control'],
  ['meta', 'Meta'],
  ['shift', 'Shift'],
];
/** Interception ends after this time without a new call, in case the process has ended. */
const INTERCEPTION_LIMIT_MS = 3000;

/**
 * Intercepts the user's keys while the agent borrows the focus, and reports them to the process.
 * Call before any script of the page, so that the page never sees these keys. Returns the commands
 * that start and stop this.
 */
export function createKeyInterception(report: (key: InterceptedKey) => void) {
  let isIntercepting = false;
  let expected: string[] = [];
  /** Time of the latest intercepted key. */
  let interceptedAt = 0;
  /** Expected keys that are pressed and not released yet. */
  const down = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isExpected = ({ type, key }: KeyboardEvent) => {
    if (type === 'keyup') return down.delete(key) || expected.includes(key);
    if (expected[0] !== key) return false;
    expected.shift();
    down.add(key);
    return true;
  };
  const onKey = (event: KeyboardEvent) => {
    // A key of an input method could not be sent again.
    if (!isIntercepting || !event.isTrusted || isInputMethodKey(event) || isExpected(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type !== 'keydown') return;
    const intercepted = toInterceptedKey(event);
    interceptedAt = intercepted.at;
    report(intercepted);
  };
  addEventListener('keydown', onKey, { capture: true });
  addEventListener('keyup', onKey, { capture: true });

  const stop = () => {
    clearTimeout(timer);
    isIntercepting = false;
  };
  return {
    /** The page receives the expected keys, in their order. */
    interceptUserKeys(expectedKeys: readonly string[]): void {
      clearTimeout(timer);
      timer = setTimeout(stop, INTERCEPTION_LIMIT_MS);
      isIntercepting = true;
      expected = [...expectedKeys];
    },
    /**
     * Stops the interception, unless a key was intercepted after `returnedAt`. The user's next key
     * would otherwise overtake it.
     */
    releaseUserKeys(returnedAt: number): void {
      if (interceptedAt <= returnedAt) stop();
    },
  };
}

/** Returns true if an input method has handled the key. The key's name depends on the system. */
export function isInputMethodKey({ keyCode }: KeyboardEvent): boolean {
  return keyCode === 229;
}

export function toInterceptedKey(event: KeyboardEvent): InterceptedKey {
  const { key, code, keyCode, timeStamp } = event;
  const modifiers = MODIFIER_NAMES.filter(([, sign]) => event.getModifierState(sign)).map(
    ([name]) => name,
  );
  const isCommand =
    !event.getModifierState('AltGraph') && modifiers.some((modifier) => modifier !== 'shift');
  const text = key === 'Enter' ? '\r' : [...key].length === 1 ? key : undefined;
  const at = performance.timeOrigin + timeStamp;
  return { key: { key, modifiers, text: isCommand ? undefined : text }, code, keyCode, at };
}
