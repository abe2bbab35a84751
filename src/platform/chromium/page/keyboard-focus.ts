/** Time for all parts of the window to report a change of the focus. */
const REPORT_DELAY_MS = 300;

/**
 * View that has the focus, according to its page. After a click in a view, `document.activeElement`
 * still names the element that had the focus before.
 */
let focusedView: Element | null = null;
/** Element that gets the focus back when the agent's input is done. */
let owner: Element | null = null;
let clickedAt = Number.NEGATIVE_INFINITY;
let returnedAt = Number.NEGATIVE_INFINITY;

/** Element that had the focus before `focusedView`, and when that changed. */
let previous: Element | null = null;
let changedAt = Number.NEGATIVE_INFINITY;
/** Element that loses the focus by the current touch or click. */
let losing: Element | null = null;

addEventListener('focusin', () => {
  focusedView = null;
});

function setFocusedView(view: HTMLElement): void {
  const current = focusedView ?? document.activeElement;
  if (current !== view) {
    previous = current;
    changedAt = performance.now();
  }
  focusedView = view;
}

/** Call when the page in a view reports that it has the focus. */
export function recordKeyboardFocus(view: HTMLElement, byClick: boolean): void {
  const now = performance.now();
  if (!byClick) {
    // A view that got the focus back may report that late, when the user has already clicked
    // elsewhere.
    if (now - clickedAt > REPORT_DELAY_MS) setFocusedView(view);
    return;
  }
  setFocusedView(view);
  losing = now - changedAt < REPORT_DELAY_MS ? previous : null;
  clickedAt = now;
  // The user has clicked while the agent had borrowed the focus for another view, or just after
  // that.
  if (owner) owner = view;
  else if (now - returnedAt < REPORT_DELAY_MS) view.focus();
}

/**
 * Call when the user has scrolled the view's page with a finger. The browser gives the focus to a
 * page at the first touch, though the user may be typing elsewhere.
 */
export function undoTouchFocus(view: HTMLElement): void {
  if (focusedView !== view || !(losing instanceof HTMLElement)) return;
  // The browser still reports this element as focused, and would ignore `focus()`.
  losing.blur();
  losing.focus();
  losing = null;
}

/**
 * Gives the view the focus until `returnKeyboardFocus`. Returns false if that fails, such as during
 * a message.
 */
export function borrowKeyboardFocus(view: HTMLElement): boolean {
  owner = focusedView ?? document.activeElement;
  view.focus();
  return document.activeElement === view;
}

/** Call after the agent's input. Returns the element that must get the focus back. */
export function returnKeyboardFocus(): Element | null {
  const element = owner;
  owner = null;
  returnedAt = performance.now();
  return element;
}
