import type { KeyboardReport } from '../bridge-channel.ts';
import { focusedElement, isTextField } from './focused-element.ts';
import { createKeyInterception } from './intercepted-keys.ts';
import { reportTyping } from './typing.ts';

/** Time for the focus to arrive. It involves several processes, and a window may never get it. */
const FOCUS_TIMEOUT_MS = 400;
/** Time for the page to be drawn. An invisible page is not drawn. */
const DRAWING_TIMEOUT_MS = 100;

/**
 * Reports to the process how a page, or a frame in it, uses the keyboard. Returns the commands by
 * which the process shares the keyboard between the user and the agent. Call before any script of
 * the page.
 */
export function shareKeyboard(report: (report: KeyboardReport) => void) {
  const restoreFocus = followFocus((focused) => report({ type: 'focus', focused }));
  followPresses(report);
  reportTyping((typing) => report({ type: 'typing', typing }));
  addEventListener('focus', ({ isTrusted }) => isTrusted && claimInputMethod());
  const onKey = (event: KeyboardEvent) => event.isTrusted && report({ type: 'key' });
  // The Tab key is pressed in one page, and released in the one to which it leads.
  addEventListener('keyup', (event) => event.key === 'Tab' && onKey(event), { capture: true });
  const interception = createKeyInterception((key) => report({ type: 'stray-key', ...key }));
  // Added after the interception, because a key that the page never sees says nothing about the user.
  addEventListener('keydown', onKey, { capture: true });
  return {
    ...interception,
    claimInputMethod,
    reportFocus: () => report({ type: 'focus', focused: hasOwnFocus() }),
    /**
     * Resolves when the browser has moved the focus to the page itself. This also takes it from the
     * frame that had it.
     */
    untilFocused: () => untilFocusMoved(hasOwnFocus),
    /**
     * Resolves when the agent's Tab key has reached the next element. From the last one, it leads around
     * the window to the first one, which takes a moment.
     */
    untilNextElement: () =>
      untilFocusMoved(() => window !== top || document.activeElement !== document.body),
    /** Resolves when keys, and the user's input method, reach the element that had the focus. */
    async takeKeyboard(isForUser: boolean): Promise<void> {
      restoreFocus();
      if (isForUser) await claimInputMethod();
    },
  };
}

/** Resolves when the focus has arrived, or after the timeout. */
async function untilFocusMoved(hasArrived: () => boolean): Promise<void> {
  const deadline = performance.now() + FOCUS_TIMEOUT_MS;
  while (!hasArrived() && performance.now() < deadline)
    await new Promise((resolve) => setTimeout(resolve));
}

/** Returns true if the page itself has the focus, not one of its frames. */
function hasOwnFocus(): boolean {
  return document.hasFocus() && !(document.activeElement instanceof HTMLIFrameElement);
}

/**
 * Reports when the page receives or loses the focus. Returns a function that focuses the element
 * again that had the focus.
 */
function followFocus(report: (focused: boolean) => void): () => void {
  let isFocused = hasOwnFocus();
  let lastFocused: EventTarget | null = null;
  /** Element that has lost the focus just now. An element can lose it before its page does. */
  let leaving: EventTarget | null = null;
  const isNowhere = () => document.activeElement === document.body;
  const onLeave = ({ target }: Event) => {
    leaving = target;
    setTimeout(() => {
      leaving = null;
    });
  };
  addEventListener('focusout', onLeave, { capture: true });
  const onChange = (event: Event) => {
    if (!event.isTrusted) return;
    if (isFocused) lastFocused = isNowhere() ? leaving : document.activeElement;
    isFocused = event.type === 'focus';
    report(isFocused);
  };
  addEventListener('blur', onChange);
  addEventListener('focus', onChange);
  report(isFocused);
  return () => {
    const element = isNowhere() ? lastFocused : document.activeElement;
    if (element instanceof HTMLElement && element.isConnected)
      element.focus({ preventScroll: true, focusVisible: false });
    else window.focus();
  };
}

/** Reports clicks and taps. A touch is only a tap if no scroll follows. */
function followPresses(report: (report: KeyboardReport) => void): void {
  let isUndecided = false;
  const on = (names: readonly string[], listener: (event: Event) => void) => {
    for (const name of names)
      addEventListener(name, (event) => event.isTrusted && listener(event), { capture: true });
  };
  const decide = (type: 'press' | 'touch-scroll') => {
    if (isUndecided) report({ type });
    isUndecided = false;
  };
  on(['pointerdown'], (event) => {
    isUndecided = true;
    if (event instanceof PointerEvent && event.pointerType === 'mouse') decide('press');
  });
  // A finger that rests selects a word, and the user may want to copy that.
  on(['pointerup', 'contextmenu'], () => decide('press'));
  on(['pointercancel'], () => decide('touch-scroll'));
}

/**
 * Values of `autocapitalize`, which only matters to phones. There are three, because two changes
 * before the page is drawn must not cancel each other out.
 */
const CAPITALIZATIONS = ['words', 'none', 'sentences'];

/**
 * Connects the user's input method with the focused field. The browser only does that when the page
 * reports a field that differs from its last report. So it would miss a field that had the focus
 * before its page, and one to which the user returns. Unlike `blur` and `focus`, the page does not
 * notice this, and a half-typed date goes on where it was.
 */
async function claimInputMethod(): Promise<void> {
  const field = focusedElement();
  if (!isTextField(field)) return;
  const next = CAPITALIZATIONS.indexOf(field.autocapitalize) + 1;
  field.autocapitalize = CAPITALIZATIONS[next % CAPITALIZATIONS.length] ?? '';
  // The page reports its field when it is drawn.
  await new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
    setTimeout(resolve, DRAWING_TIMEOUT_MS);
  });
}
