import type { KeyModifier, KeyPress } from '../../../common/keys.ts';

const MODIFIERS: readonly (readonly [KeyModifier, sign: string])[] = [
  ['alt', 'Alt'],
  ['control', 'Control'],
  ['meta', 'Meta'],
  ['shift', 'Shift'],
];

/**
 * While the program has the keyboard here, keys may come from a person who types elsewhere in the window.
 * The page never hears of them. Registered before any script of its own.
 */
export function keepStrayKeys(tell: (key: KeyPress) => void) {
  let kept = false;
  let own: string | undefined;
  const keep = (event: KeyboardEvent) => {
    if (!kept || !event.isTrusted || event.key === own) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === 'keydown') tell(keyPress(event));
  };
  addEventListener('keydown', keep, { capture: true });
  addEventListener('keyup', keep, { capture: true });

  /** All but the program's own key, if it sends one; without a word for it no more. */
  return (keeps: boolean, ownKey?: string): void => {
    kept = keeps;
    own = ownKey;
  };
}

export function keyPress(event: KeyboardEvent): KeyPress {
  const { key } = event;
  const modifiers = MODIFIERS.filter(([, sign]) => event.getModifierState(sign)).map(
    ([name]) => name,
  );
  const isCommand =
    !event.getModifierState('AltGraph') && modifiers.some((modifier) => modifier !== 'shift');
  const text = key === 'Enter' ? '\r' : [...key].length === 1 ? key : undefined;
  return { key, modifiers, text: isCommand ? undefined : text };
}
