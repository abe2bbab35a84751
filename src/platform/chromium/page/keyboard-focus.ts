/** By then each part of the window has told of a change. */
const PASSING_MS = 300;

/** After a click in a view, the browser goes on naming what had the keyboard before that. */
let taker: Element | null = null;
/** What lends it to a view now. */
let lender: Element | null = null;
let clickedAt = Number.NEGATIVE_INFINITY;
let returnedAt = Number.NEGATIVE_INFINITY;

addEventListener('focusin', () => {
  taker = null;
});

/** The view has the keyboard, as its page says; by a person's click, if it was one. */
export function recordKeyboardFocus(view: HTMLElement, byClick: boolean): void {
  const now = performance.now();
  if (!byClick) {
    // What was given it back may tell so only after a person has clicked elsewhere.
    if (now - clickedAt > PASSING_MS) taker = view;
    return;
  }
  taker = view;
  clickedAt = now;
  // The click came while another view had borrowed it, and perhaps before that one gave it back.
  if (lender) lender = view;
  else if (now - returnedAt < PASSING_MS) view.focus();
}

/** False when something holds it, as an open message does. */
export function borrowKeyboardFocus(view: HTMLElement): boolean {
  lender = taker ?? document.activeElement;
  view.focus();
  return document.activeElement === view;
}

/** Answers whose it is. */
export function returnKeyboardFocus(): Element | null {
  const owner = lender;
  lender = null;
  returnedAt = performance.now();
  return owner;
}
