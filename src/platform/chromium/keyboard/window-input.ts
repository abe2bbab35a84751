import { setTimeout as sleep } from 'node:timers/promises';
import type { Deadline } from '../../../common/deadline.ts';
import type { Queue } from '../../../common/queue.ts';
import { waitAtMost } from '../../../common/wait.ts';
import type { InterceptedKey } from '../bridge-channel.ts';
import type { ConnectedPage } from '../documents.ts';
import type { View } from '../view.ts';
import { sendKeyPress } from './send-key-press.ts';
import type { KeyboardFrames } from './window-keyboard.ts';

/** A page that reports typing, and then nothing for this time, hangs. */
const TYPING_REPORT_TIMEOUT_MS = 1000;
/** Timeout for a page to process an input while it has the focus. */
const INPUT_TIMEOUT_MS = 2000;
/**
 * Timeout for a page to start or stop intercepting the user's keys. A page that hangs receives no
 * keys anyway.
 */
const INTERCEPT_TIMEOUT_MS = 500;
/** Time for the focus to move between views, which involves several processes. */
const FOCUS_MOVE_MS = 500;

/**
 * Sends keys and clicks of the agent to the views of one window.
 *
 * The browser sends each key to the view that has the focus, and a click moves the focus. So the
 * view borrows the keyboard for the few milliseconds of each input. An input waits until the user
 * pauses typing elsewhere in the window. Keys that the user presses meanwhile are intercepted, and
 * then sent to the user's page in their order.
 */
export interface AgentInput {
  send<Result>(view: View, input: () => Promise<Result>, options?: InputOptions): Promise<Result>;
  /** Resolves when the user pauses typing elsewhere in the window. Rejects after the deadline. */
  untilPause(view: View, deadline: Deadline | undefined): Promise<void>;
  /** Call when a page receives keys, or has received none for a moment. */
  setTyping(page: TypedPage, isTyping: boolean): void;
  /** Call with a user's key that no page has received. It is sent to the user's page. */
  returnKey(intercepted: InterceptedKey): void;
  /**
   * Runs the work, which gives the keyboard to the user's page. Keys that the user presses meanwhile
   * arrive there afterwards.
   */
  holdKeys(work: () => Promise<void>): Promise<void>;
}

/** A view, or the outer page. */
type KeyReceiver = Pick<View, 'session'>;
/** A page or frame, or the outer page. */
type TypedPage = ConnectedPage | 'outer';

export interface InputOptions {
  /** Without a deadline, the input waits as long as the user types. */
  readonly deadline?: Deadline | undefined;
  /** Name of the key, if the input is a key press. */
  readonly key?: string;
  readonly clicks?: boolean;
  /** True if the input must not wait for a pause, such as the second press of a double click. */
  readonly isUrgent?: boolean;
}

export function createAgentInput({
  views,
  enqueue,
  lend,
  untilNextElement,
  giveBack,
  userView,
}: {
  readonly views: ReadonlyMap<View, KeyboardFrames>;
  /** The focus moves for one purpose at a time. */
  readonly enqueue: Queue;
  /** Gives the keyboard to the view while the work runs. */
  readonly lend: <Result>(
    view: View,
    clicks: boolean,
    work: () => Promise<Result>,
  ) => Promise<Result>;
  /** Resolves when the Tab key has reached the next element of the view. */
  readonly untilNextElement: (view: View) => Promise<void>;
  /** Gives the keyboard to the user's page by `holdKeys`. */
  readonly giveBack: () => void;
  /** Returns the user's view or the outer page, unless a menu or a message has the keyboard. */
  readonly userView: () => KeyReceiver | undefined;
}): AgentInput {
  /** Pages in which the user types. */
  const typing = new Set<TypedPage>();
  let typingReport = Promise.withResolvers<void>();
  let isIntercepting = false;
  let releasedAt = Number.NEGATIVE_INFINITY;
  let ownKey: string | undefined;
  const interceptedKeys: InterceptedKey[] = [];
  /** Time of the latest intercepted key that was returned. */
  let returnedAt = 0;

  const isTypingElsewhere = (view: View) =>
    [...typing].some((page) => page === 'outer' || page.view !== view);

  async function untilPause(view: View, deadline: Deadline | undefined): Promise<void> {
    while (isTypingElsewhere(view)) {
      deadline?.waitFor?.('user');
      const timeout = sleep(TYPING_REPORT_TIMEOUT_MS, 'timeout', { ref: false });
      const outcome = await Promise.race([typingReport.promise, timeout]);
      if (outcome === 'timeout') typing.clear();
      deadline?.signal.throwIfAborted();
    }
  }

  /** Intercepts the user's keys in all views. Only `view` receives keys, namely the expected ones. */
  async function interceptKeys(
    view?: KeyReceiver,
    expected: readonly string[] = [],
  ): Promise<void> {
    const interceptions = [...views].map(([other, frames]) =>
      frames.run(
        'keyboard',
        `interceptUserKeys(${JSON.stringify(other === view ? expected : [])})`,
      ),
    );
    await waitAtMost(INTERCEPT_TIMEOUT_MS, Promise.all(interceptions));
  }

  async function releaseKeys(): Promise<void> {
    const releases = [...views.values()].map((frames) =>
      frames.run('keyboard', `releaseUserKeys(${returnedAt})`),
    );
    await waitAtMost(INTERCEPT_TIMEOUT_MS, Promise.all(releases));
  }

  /** Sends the intercepted keys to the user's page, which has the focus. */
  async function returnKeys(): Promise<void> {
    const keys = interceptedKeys.splice(0).sort((one, other) => one.at - other.at);
    returnedAt = Math.max(returnedAt, ...keys.map(({ at }) => at));
    const view = userView();
    // Without a page, nobody would receive them, and they would be intercepted again and again.
    if (!view || keys.length === 0) return;
    await interceptKeys(
      view,
      keys.map(({ key }) => key.key),
    );
    const { session } = view;
    await waitAtMost(
      INPUT_TIMEOUT_MS,
      Promise.all(keys.map((intercepted) => sendKeyPress(session, intercepted.key, intercepted))),
    );
  }

  /** Runs the work while the user's keys are intercepted, and then sends them to the user's page. */
  async function whileIntercepting<Result>(
    view: View | undefined,
    expected: readonly string[],
    work: () => Promise<Result>,
  ): Promise<Result> {
    isIntercepting = true;
    await interceptKeys(view, expected);
    try {
      return await work();
    } finally {
      const deadline = performance.now() + INPUT_TIMEOUT_MS;
      do {
        await returnKeys();
        await releaseKeys();
        // A page that has intercepted another key meanwhile goes on until that is returned, too.
      } while (interceptedKeys.length > 0 && performance.now() < deadline);
      isIntercepting = false;
      releasedAt = performance.now();
      if (interceptedKeys.length > 0) giveBack();
    }
  }

  return {
    async send(view, input, { deadline, key, clicks = false, isUrgent = false } = {}) {
      const expected = key === undefined ? [] : [key];
      /** Returns undefined if the user has begun to type. */
      const sendNow = async () => {
        // An input method also receives keys that are intercepted.
        if (!isUrgent && isTypingElsewhere(view)) return;
        return lend(view, clicks, async () => {
          deadline?.waitFor?.('page');
          const result = input();
          await waitAtMost(INPUT_TIMEOUT_MS, result);
          if (key === 'Tab') await waitAtMost(FOCUS_MOVE_MS, untilNextElement(view));
          // All further keys are the user's. Besides, the page has reported by then what the input
          // has caused, and that will not count as the user's.
          await interceptKeys();
          // Wrapped in an object, so that a page that hangs does not block the queue.
          return { result };
        });
      };
      for (;;) {
        if (!isUrgent) await untilPause(view, deadline);
        const sent = await enqueue(() => {
          ownKey = key;
          return whileIntercepting(view, expected, sendNow);
        });
        if (sent) return sent.result;
      }
    },
    untilPause,
    setTyping(page, isTyping) {
      if (isTyping) typing.add(page);
      else typing.delete(page);
      typingReport.resolve();
      typingReport = Promise.withResolvers();
    },
    returnKey(intercepted) {
      // While the focus moves, the agent's own key may also miss its page.
      const isMoving = isIntercepting || performance.now() - releasedAt < FOCUS_MOVE_MS;
      if (isMoving && intercepted.key.key === ownKey) return;
      interceptedKeys.push(intercepted);
      if (!isIntercepting && interceptedKeys.length === 1) giveBack();
    },
    holdKeys(work) {
      ownKey = undefined;
      return whileIntercepting(undefined, [], work);
    },
  };
}
