import { createQueue } from '../../../common/queue.ts';
import { wait, waitAtMost } from '../../../common/wait.ts';
import type { KeyboardReport } from '../bridge-channel.ts';
import type { BrowserWindow } from '../browser-window.ts';
import type { ConnectedPage } from '../documents.ts';
import type { Frames } from '../frames.ts';
import type { FocusReceiver, OuterEvent } from '../outer-channel.ts';
import type { View } from '../view.ts';
import {
  INITIAL_KEYBOARD_STATE,
  isInputOfAgent,
  type KeyboardEvent,
  type KeyboardState,
  nextKeyboardState,
} from './next-keyboard-state.ts';
import type { WindowFocus } from './window-focus.ts';
import { type AgentInput, createAgentInput } from './window-input.ts';

/** Timeout for a page to take the keyboard, or to process an editing command. It may hang. */
const RESPONSE_TIMEOUT_MS = 1000;
/** Time after the user's last click or key in a page until the agent goes on there. */
const SHARED_PAGE_PAUSE_MS = 3000;

/** Controls the pages in a view. */
export type KeyboardFrames = Pick<Frames, 'run' | 'emulateFocus'>;

/**
 * Owns the keyboard of a window. Pages report what happens in them, `nextKeyboardState` decides where
 * the user's text goes, and this moves the focus there. The agent borrows the keyboard for each of
 * its keys and clicks.
 */
export interface WindowKeyboard {
  /** Call when a view opens. */
  addView(view: View, frames: KeyboardFrames): void;
  /** Call with what a page in a view reports. */
  report(report: KeyboardReport, page: ConnectedPage): void;
  /** Call with each event of the outer page. */
  reportOuter(event: OuterEvent): void;
  /** Call when the agent begins or stops to work with the page in a view. */
  setUsedByAgent(view: View, isUsedByAgent: boolean): Promise<void>;
  /** Call when the view is hidden or covered. What the user types must not land there. */
  leave(view: View): void;
  /** Returns true if the view receives what the user types. */
  isUsers(view: View): boolean;
  /** Gives the keyboard to the view, as a click would. */
  give(view: View): Promise<void>;
  /**
   * Gives the keyboard back to the user, such as after a menu. With work, which edits the user's
   * page, they return to that page. Without work, they stay at the window's buttons.
   */
  giveBack(work?: () => Promise<void>): Promise<void>;
  /**
   * Resolves when the user has not clicked or pressed a key in the view for a moment. What the agent
   * does there can move the focus within the page, and the user's next text would land elsewhere.
   * Before a key or click, which borrows the keyboard, the user must also pause typing elsewhere.
   */
  untilPause(view: View, isBeforeInput: boolean, signal: AbortSignal): Promise<void>;
  /** Sends keys and clicks of the agent. */
  readonly sendInput: AgentInput['send'];
  /**
   * Call before any other input of the agent, such as a scroll. The browser then also gives a page
   * the focus, though another program may have it.
   */
  expectFocus(): void;
}

export function createWindowKeyboard({
  opening,
  focus,
}: {
  readonly opening: Promise<Pick<BrowserWindow, 'mainView' | 'outerPage' | 'call'>>;
  readonly focus: Pick<WindowFocus, 'update'>;
}): WindowKeyboard {
  let state: KeyboardState<View> = INITIAL_KEYBOARD_STATE;
  let window: Awaited<typeof opening> | undefined;
  opening.then(
    (opened) => {
      window = opened;
    },
    () => {},
  );
  const views = new Map<View, KeyboardFrames>();
  const agentViews = new Set<View>();
  /** All pages and frames that the views show. */
  const pages = new Set<ConnectedPage>();
  /** The page or frame in each view that receives the keys for it. */
  const receivers = new Map<View, ConnectedPage>();
  /** Pages that have the focus, and "outer" for the outer page. */
  const holders = new Set<ConnectedPage | 'outer'>();
  /**
   * True if the agent has used the keyboard while another program had it. Then the browser gives the
   * page the focus to which the keyboard returns, though the window does not have it.
   */
  let isInBackground = false;
  /** Time of the user's latest click or key in a page. */
  let usedAt = Number.NEGATIVE_INFINITY;
  /** False while something else in the window needs the keyboard, such as a message. */
  let isWithUser = true;
  /** The focus moves for one purpose at a time. */
  const enqueue = createQueue();

  const apply = (event: KeyboardEvent<View>) => {
    state = nextKeyboardState(state, event);
  };
  const userView = () => state.user ?? window?.mainView;
  const agentInput = createAgentInput({
    views,
    enqueue,
    lend,
    untilNextElement: async (view) => mainPageOf(view)?.run('untilNextElement()'),
    giveBack: () => void giveBack(),
    userView: () => {
      if (!isWithUser) return undefined;
      return state.isAtButtons && window ? { session: window.outerPage } : userView();
    },
  });
  const mainPageOf = (view: View) => [...pages].find((page) => page.view === view && !page.isFrame);
  const receiverIn = (view: View) => receivers.get(view) ?? mainPageOf(view);
  /** Returns the page or frame that receives the user's text. */
  const usersPage = () => {
    const view = userView();
    return view && receiverIn(view);
  };

  function hold(holder: ConnectedPage | 'outer', isFocused: boolean): void {
    const isByAgent = state.isMoving || state.borrower !== undefined;
    if (isFocused) holders.add(holder);
    else if (holders.delete(holder) && holders.size === 0 && !isByAgent) isInBackground = false;
    focus.update(holders.size > 0 && !isInBackground);
  }

  /** Handles a click or a key that the page has received. */
  function follow(type: 'press' | 'key', page: ConnectedPage): void {
    const event = { type, view: page.view };
    const isAgents = isInputOfAgent(state, event);
    const isArrival = page !== usersPage();
    receivers.set(page.view, page);
    apply(event);
    if (isAgents) return;
    usedAt = performance.now();
    // A page that the agent uses always has the focus, and so does not notice that the user arrives.
    if (isArrival && agentViews.has(page.view)) void page.run('claimInputMethod()');
    if (!isInBackground) return;
    isInBackground = false;
    focus.update(true);
  }

  /** Moves the focus to a view, and there to the frame and the field that had it last. */
  async function moveTo(view: View, isForUser: boolean): Promise<FocusReceiver> {
    const focused = await view.call('focus', isForUser);
    const page = receiverIn(view);
    // While its dialog is open, a page does not respond.
    if (focused === 'page' && page && (isForUser || page.isFrame)) {
      const take = async () => {
        if (page.isFrame) await mainPageOf(view)?.run('untilFocused()');
        await page.run(`takeKeyboard(${isForUser})`);
      };
      await waitAtMost(RESPONSE_TIMEOUT_MS, take());
    }
    return focused;
  }

  async function moveToUser(): Promise<void> {
    apply({ type: 'return' });
    let page: ConnectedPage | undefined;
    let isAtButtons: boolean;
    do {
      page = usersPage();
      isAtButtons = state.isAtButtons;
      const view = userView();
      const moving = isAtButtons ? window?.call('focusButton') : view && moveTo(view, true);
      isWithUser = (await moving?.catch(() => 'none')) !== 'none';
      // The user may have clicked elsewhere at the same moment.
    } while (page !== usersPage() || isAtButtons !== state.isAtButtons);
    apply({ type: 'arrived' });
  }

  const giveBack = (work?: () => Promise<void>) =>
    enqueue(async () => {
      await agentInput.holdKeys(moveToUser);
      if (work) await waitAtMost(RESPONSE_TIMEOUT_MS, work());
    });

  /** Gives the keyboard to a view for one input of the agent. */
  async function lend<Result>(
    view: View,
    clicks: boolean,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const lender = userView();
    const hasFocus = [...holders].some((page) => page !== 'outer' && page.view === lender);
    // The user's page notices nothing. Otherwise it would close its menus, for example.
    const hides = lender && lender !== view && hasFocus && !agentViews.has(lender);
    apply({ type: 'borrow', view, clicks });
    keyboard.expectFocus();
    try {
      if (hides) await views.get(lender)?.emulateFocus(true);
      if ((await moveTo(view, false)) !== 'page')
        throw new Error('Something else in the window holds the keyboard.');
      apply({ type: 'arrived' });
      return await work();
    } finally {
      await moveToUser();
      if (hides && !agentViews.has(lender)) await views.get(lender)?.emulateFocus(false);
    }
  }

  function forget(page: ConnectedPage): void {
    pages.delete(page);
    hold(page, false);
    agentInput.setTyping(page, false);
    if (receivers.get(page.view) === page) receivers.delete(page.view);
  }

  const keyboard: WindowKeyboard = {
    addView(view, frames) {
      views.set(view, frames);
      view.onEvent(({ type }) => {
        if (type === 'dialog-focus') apply({ type: 'press', view });
      });
      void view.session.ended.then(() => {
        views.delete(view);
        agentViews.delete(view);
        keyboard.leave(view);
      });
    },
    report(report, page) {
      if (report.type === 'gone') return forget(page);
      pages.add(page);
      if (report.type === 'focus') {
        // With focus emulation, a page reports a focus that it may not have.
        if (!agentViews.has(page.view)) hold(page, report.focused);
        // While the agent has the keyboard, the focus in other views follows their clicks late.
        const isPassing = state.isMoving || (state.borrower ?? page.view) !== page.view;
        if (report.focused && !isPassing) receivers.set(page.view, page);
      } else if (report.type === 'press' || report.type === 'key') follow(report.type, page);
      else if (report.type === 'typing') agentInput.setTyping(page, report.typing);
      else if (report.type === 'touch-scroll') {
        if (page !== usersPage()) void giveBack();
      } else agentInput.returnKey(report);
    },
    reportOuter(event) {
      if (event.type === 'focus') hold('outer', event.focused);
      else if (event.type === 'typing') agentInput.setTyping('outer', event.typing);
      else if (event.type === 'stray-key') agentInput.returnKey(event);
      else if (event.type === 'button-focus') apply(event);
      // The outer page also has the focus for a moment while the app or the agent's Tab key moves it.
      else if (event.type === 'unused-focus' && !state.isMoving && !state.borrower) {
        apply({ type: 'leave-buttons' });
        void giveBack();
      }
    },
    async setUsedByAgent(view, isUsedByAgent) {
      const own = [...pages].filter((page) => page.view === view);
      if (isUsedByAgent) {
        agentViews.add(view);
        for (const page of own) hold(page, false);
      } else agentViews.delete(view);
      await views.get(view)?.emulateFocus(isUsedByAgent);
      // The end of the emulation is no event in a page that has the focus.
      if (!isUsedByAgent) await Promise.all(own.map((page) => page.run('reportFocus()')));
    },
    leave(view) {
      const wasUsers = view === state.user;
      apply({ type: 'hide', view });
      if (wasUsers) void giveBack();
    },
    isUsers: (view) => view === userView(),
    give: (view) =>
      enqueue(() => {
        apply({ type: 'press', view });
        return agentInput.holdKeys(moveToUser);
      }),
    giveBack(work) {
      if (work) apply({ type: 'leave-buttons' });
      return giveBack(work);
    },
    async untilPause(view, isBeforeInput, signal) {
      for (;;) {
        if (isBeforeInput) await agentInput.untilPause(view, { signal });
        const missing = usedAt + SHARED_PAGE_PAUSE_MS - performance.now();
        if (view !== userView() || missing <= 0) return;
        await wait(missing, signal);
        signal.throwIfAborted();
      }
    },
    sendInput: agentInput.send,
    expectFocus() {
      isInBackground ||= holders.size === 0;
    },
  };
  return keyboard;
}
