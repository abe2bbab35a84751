/** A document in one of the window's views. A frame is a page of its own here. */
interface PageInView {
  readonly view: unknown;
}

/** Who has the keyboard of a window. */
export interface KeyboardState<Page extends PageInView> {
  /** Page that receives what the user types. Undefined for the window's own page. */
  readonly user: Page | undefined;
  /**
   * Who had the keyboard until the browser gave it to `user`. Undefined once the user has clicked or
   * typed there. Until then, they may only be scrolling with a finger.
   */
  readonly before: Pick<KeyboardState<Page>, 'user'> | undefined;
  /** View for which the agent has borrowed the keyboard. */
  readonly borrower: Page['view'] | undefined;
  /** View whose page has not reported the agent's last click yet. */
  readonly clickedByAgent: Page['view'] | undefined;
  /** True while the app moves the focus. A page that receives it then says nothing about the user. */
  readonly isMoving: boolean;
}

export type KeyboardEvent<Page extends PageInView> =
  /** The page has received the focus, such as by a touch or the Tab key. */
  | { readonly type: 'focus'; readonly page: Page }
  /** The page has received a click or a key. */
  | { readonly type: 'press' | 'key'; readonly page: Page }
  /** The last touch was the beginning of a scroll. */
  | { readonly type: 'touch-scroll' }
  /** The view was hidden or closed. */
  | { readonly type: 'leave'; readonly view: Page['view'] }
  /** The app begins to move the focus to the view of the agent's next input. */
  | { readonly type: 'borrow'; readonly view: Page['view']; readonly clicks: boolean }
  /** The app begins to move the focus to the user's page. */
  | { readonly type: 'return' }
  /** The focus has arrived there. */
  | { readonly type: 'arrived' };

export const INITIAL_KEYBOARD_STATE = {
  user: undefined,
  before: undefined,
  borrower: undefined,
  clickedByAgent: undefined,
  isMoving: false,
} as const;

/** Decides which page receives the user's text after an event. */
export function nextUserView<Page extends PageInView>(
  state: KeyboardState<Page>,
  event: KeyboardEvent<Page>,
): KeyboardState<Page> {
  const { user, before, borrower } = state;
  const isBorrowers = (page: Page | undefined) => page !== undefined && page.view === borrower;
  switch (event.type) {
    case 'focus':
      if (state.isMoving || event.page === user) return state;
      if (borrower === undefined) return { ...state, user: event.page, before: { user } };
      // The agent also moves the focus between the frames of a page that the user has clicked.
      return isBorrowers(event.page) && isBorrowers(user) ? { ...state, user: event.page } : state;
    case 'press':
      return event.page.view === state.clickedByAgent
        ? { ...state, clickedByAgent: undefined }
        : { ...state, user: event.page, before: undefined };
    case 'key':
      // While the focus moves, a key of an input method can still arrive in the agent's page.
      return state.isMoving || isBorrowers(event.page)
        ? state
        : { ...state, user: event.page, before: undefined };
    case 'touch-scroll':
      return before ? { ...state, ...before, before: undefined } : state;
    case 'leave':
      if (before?.user?.view === event.view) return { ...state, before: { user: undefined } };
      return user?.view === event.view ? { ...state, user: undefined, before: undefined } : state;
    case 'borrow':
      return {
        ...state,
        borrower: event.view,
        clickedByAgent: event.clicks ? event.view : undefined,
        isMoving: true,
      };
    case 'return':
      return { ...state, borrower: undefined, isMoving: true };
    case 'arrived':
      return { ...state, isMoving: false };
  }
}
