/** Who has the keyboard of a window. A view is a page of the app, or a web page. */
export interface KeyboardState<View> {
  /** View in which the user last clicked or pressed a key. Undefined for the window's own page. */
  readonly user: View | undefined;
  /** True while the user is at a button of the window itself, such as the menu button. */
  readonly isAtButtons: boolean;
  /** View for which the agent has borrowed the keyboard. */
  readonly borrower: View | undefined;
  /** View whose page has not reported the agent's last click yet. */
  readonly clickedByAgent: View | undefined;
  /** True while the app moves the focus. */
  readonly isMoving: boolean;
}

export type KeyboardEvent<View> =
  /** The page in the view has received a click or a key. */
  | { readonly type: 'press' | 'key'; readonly view: View }
  /** A button of the window has received the focus. */
  | { readonly type: 'button-focus' }
  /** The user has finished with the window's buttons, such as by a command in the menu. */
  | { readonly type: 'leave-buttons' }
  /** The view was hidden or closed. */
  | { readonly type: 'hide'; readonly view: View }
  /** The app begins to move the focus to the view of the agent's next input. */
  | { readonly type: 'borrow'; readonly view: View; readonly clicks: boolean }
  /** The app begins to move the focus to the user. */
  | { readonly type: 'return' }
  /** The focus has arrived there. */
  | { readonly type: 'arrived' };

export const INITIAL_KEYBOARD_STATE = {
  user: undefined,
  isAtButtons: false,
  borrower: undefined,
  clickedByAgent: undefined,
  isMoving: false,
} as const;

/**
 * Returns true for a click or key of the agent, which a page cannot tell from the user's. The agent's
 * key can also arrive late, while the focus already returns to the user.
 */
export function isInputOfAgent<View>(
  { clickedByAgent, borrower, isMoving }: KeyboardState<View>,
  { type, view }: { readonly type: 'press' | 'key'; readonly view: View },
): boolean {
  return type === 'press' ? view === clickedByAgent : view === borrower || isMoving;
}

/**
 * Decides where the user's text goes after an event. The focus alone says nothing about the user: it
 * also moves by a finger that scrolls, by the agent, and when something in the window closes.
 */
export function nextKeyboardState<View>(
  state: KeyboardState<View>,
  event: KeyboardEvent<View>,
): KeyboardState<View> {
  switch (event.type) {
    case 'press':
    case 'key':
      if (!isInputOfAgent(state, event)) return { ...state, user: event.view, isAtButtons: false };
      return event.type === 'press' ? { ...state, clickedByAgent: undefined } : state;
    // Only the Tab key leads to the window's buttons. A click there does not focus them.
    case 'button-focus':
      return { ...state, isAtButtons: true };
    case 'leave-buttons':
      return { ...state, isAtButtons: false };
    // Text must not land in a hidden page.
    case 'hide':
      return event.view === state.user ? { ...state, user: undefined } : state;
    case 'borrow': {
      const { view, clicks } = event;
      return {
        ...state,
        borrower: view,
        clickedByAgent: clicks ? view : undefined,
        isMoving: true,
      };
    }
    case 'return':
      return { ...state, borrower: undefined, isMoving: true };
    case 'arrived':
      return { ...state, isMoving: false };
  }
}
