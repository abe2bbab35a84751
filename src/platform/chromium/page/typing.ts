import { focusedElement } from './focused-element.ts';
import { isInputMethodKey } from './intercepted-keys.ts';

/** Time after the last key until the user counts as pausing. */
const PAUSE_MS = 600;
/**
 * Time after the last key until a user with an input method counts as pausing. The first key of a
 * word must not arrive while the agent has borrowed the keyboard, because it cannot be sent again.
 */
const INPUT_METHOD_PAUSE_MS = 3000;
/** The user may still look for the right suggestion of an input method, or read an open list. */
const READING_PAUSE_MS = 60_000;
/** When a page loses the focus, its date fields forget the digits that the user has just typed. */
const DATE_PAUSE_MS = 10_000;
/** Lists and date pickers. They close when their page loses the focus. */
const OPEN_LISTS = 'select:open, input:open';
const DATE_FIELDS = '[type=date], [type=time], [type=month], [type=week], [type=datetime-local]';

/**
 * Reports each key that the user types in the page, and each pause. Returns a function to call when
 * something opens that `isOpen` finds, such as a menu. The user counts as typing until it closes.
 */
export function reportTyping(
  report: (typing: boolean) => void,
  isOpen: () => boolean = () => false,
): () => void {
  let isComposing = false;
  /** Stays true after other keys, because the user may go on with a word after Backspace or Enter. */
  let usesInputMethod = false;
  /** Time of the last key, or of the click that has opened a list. */
  let usedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isListOpen = () => focusedElement()?.matches(OPEN_LISTS);
  const pause = () => {
    if (isComposing || isListOpen()) return READING_PAUSE_MS;
    if (focusedElement()?.matches(DATE_FIELDS)) return DATE_PAUSE_MS;
    return usesInputMethod ? INPUT_METHOD_PAUSE_MS : PAUSE_MS;
  };
  /** Reports regularly, because a page that does not report anything may hang. */
  const update = () => {
    report(true);
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (isOpen() || performance.now() - usedAt < pause()) update();
      else report(false);
    }, PAUSE_MS);
  };
  const onUse = () => {
    usedAt = performance.now();
    update();
  };
  const onTyping = (event: Event) => {
    const { isTrusted, type } = event;
    // Chromium reports the end of a composition like an event that the page has created.
    if (!isTrusted && type !== 'compositionend') return;
    if (event instanceof KeyboardEvent) usesInputMethod ||= isInputMethodKey(event);
    else isComposing = type === 'compositionstart';
    onUse();
  };
  for (const name of ['keydown', 'compositionstart', 'compositionend'])
    addEventListener(name, onTyping, { capture: true });
  // Lists open only after these events. A list that the mouse opens by its press causes no click.
  for (const name of ['mousedown', 'click'])
    addEventListener(name, () => setTimeout(() => isListOpen() && onUse()), { capture: true });
  return update;
}
