import { setTimeout as sleep } from 'node:timers/promises';
import { createQueue } from '../../common/queue.ts';
import type { InterceptedKey } from './bridge-channel.ts';
import type { PageDocument } from './documents.ts';
import { sendKeyPress } from './send-key-press.ts';
import type { View } from './view.ts';

/** Longest wait for a pause in the user's typing. */
const PAUSE_TIMEOUT_MS = 10_000;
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
 * view borrows the focus for the few milliseconds of each input. Inputs go one at a time, when the
 * user pauses typing elsewhere in the window, or at the latest after a timeout. Keys that the user
 * presses meanwhile are intercepted, and then sent to the user's page in their order.
 */
export interface WindowInput {
  send<Result>(view: View, input: () => Promise<Result>, options: InputOptions): Promise<Result>;
  /** Call when one of the window's views shows a new document. */
  addDocument(document: PageDocument): void;
  /** Call when the user types in a view, or pauses. */
  setTyping(view: object, typing: boolean, document: PageDocument | undefined): void;
  /**
   * Call with a user's key that no page has received. It is sent to the user's page, unless the
   * agent sent the same key.
   */
  returnKey(intercepted: InterceptedKey): void;
}

export interface InputOptions {
  /** Document that the view shows. */
  readonly document: PageDocument | undefined;
  /** Name of the key, if the input is a key press. */
  readonly key: string | undefined;
  /** True if the input must not wait for a pause, such as the second press of a double click. */
  readonly isUrgent: boolean;
  readonly releasedKey?: string | undefined;
}

export function createWindowInput(): WindowInput {
  const typing = new Set<object>();
  /** View and document in which the user typed last. */
  let lastTyped: { readonly view: object; readonly document: PageDocument | undefined } | undefined;
  /** All documents in the window. The user may switch to any of them at any moment. */
  const documents = new Set<PageDocument>();
  let typingReport = Promise.withResolvers<void>();
  const enqueue = createQueue();
  /** The view that has borrowed the focus, or was the last to do so. */
  let borrower: View | undefined;
  let isBorrowed = false;
  let returnedAt = Number.NEGATIVE_INFINITY;
  let ownKey: string | undefined;
  const interceptedKeys: InterceptedKey[] = [];

  const isTypingElsewhere = (view: View) => [...typing].some((other) => other !== view);

  async function untilPause(view: View, deadline: number): Promise<void> {
    while (isTypingElsewhere(view)) {
      const timeout = sleep(TYPING_REPORT_TIMEOUT_MS, 'timeout', { ref: false });
      const outcome = await Promise.race([typingReport.promise, timeout]);
      if (outcome === 'timeout' || performance.now() > deadline) return;
    }
  }

  /**
   * Sends the intercepted keys to the view with the focus. Keys pressed in `keeper` meanwhile join
   * the queue.
   */
  async function returnKeys(userDocument?: PageDocument): Promise<void> {
    const deadline = performance.now() + INPUT_TIMEOUT_MS;
    while (borrower && interceptedKeys.length > 0 && performance.now() < deadline) {
      const { session } = borrower;
      const queue = interceptedKeys.splice(0).sort((one, other) => one.at - other.at);
      const keys = queue.map(({ key }) => key);
      const names = keys.map(({ key }) => key);
      await waitAtMost(INTERCEPT_TIMEOUT_MS, interceptKeys(userDocument, names));
      await waitAtMost(
        INPUT_TIMEOUT_MS,
        Promise.all(keys.map((key) => sendKeyPress(session, key))),
      );
    }
  }

  return {
    async send(view, input, { document, key, isUrgent, releasedKey }) {
      const deadline = performance.now() + PAUSE_TIMEOUT_MS;
      // The pending result is wrapped in an object, so that a page that hangs does not block the
      // queue.
      const { result } = await enqueue(async () => {
        if (!isUrgent) await untilPause(view, deadline);
        const userDocument = lastTyped?.view === view ? undefined : lastTyped?.document;
        const others = [...documents].filter((other) => other !== document);
        ownKey = key;
        borrower = view;
        isBorrowed = true;
        const own = key === undefined ? [] : [key];
        await waitAtMost(
          INTERCEPT_TIMEOUT_MS,
          Promise.all([interceptKeys(document, own, releasedKey), ...others.map(interceptAllKeys)]),
        );
        try {
          if (!(await view.call('borrowFocus'))) {
            throw new Error('Something else in the window holds the keyboard.');
          }
          const result = input();
          await waitAtMost(INPUT_TIMEOUT_MS, result);
          return { result };
        } finally {
          // Until this call, the user's keys go to this view, too.
          await view.call('returnFocus').catch(() => {});
          await returnKeys(userDocument);
          await waitAtMost(
            INTERCEPT_TIMEOUT_MS,
            Promise.all([releaseKeys(document), ...others.map(releaseKeysAndInputMethod)]),
          );
          isBorrowed = false;
          returnedAt = performance.now();
          await returnKeys();
        }
      });
      return result;
    },
    addDocument(document) {
      if (documents.has(document)) return;
      documents.add(document);
      document.onGone(() => void documents.delete(document));
    },
    setTyping(view, isTyping, document) {
      if (isTyping) {
        typing.add(view);
        lastTyped = { view, document };
      } else typing.delete(view);
      typingReport.resolve();
      typingReport = Promise.withResolvers();
    },
    returnKey(intercepted) {
      // At other times, no page would take the key, and it would be intercepted again and again.
      const isMoving = isBorrowed || performance.now() - returnedAt < FOCUS_MOVE_MS;
      if (!isMoving || intercepted.key.key === ownKey) return;
      interceptedKeys.push(intercepted);
      if (!isBorrowed) void returnKeys();
    },
  };
}

/** Makes the page ignore and report all keys except those that the agent sends. */
async function interceptKeys(
  document: PageDocument | undefined,
  own: readonly string[],
  released?: string,
): Promise<void> {
  await document?.run(
    `interceptUserKeys(true, ${JSON.stringify(own)}, ${JSON.stringify(released)})`,
  );
}

/**
 * Prepares a page that is not the input's target. It reports a focused frame, which gets the focus
 * back later.
 */
async function interceptAllKeys(document: PageDocument): Promise<void> {
  await document.run('tellFrameFocus(); interceptUserKeys(true)');
}

async function releaseKeys(document: PageDocument | undefined): Promise<void> {
  await document?.run('interceptUserKeys(false)');
}

/** Like `releaseKeys`, for the pages that were not the input's target. */
async function releaseKeysAndInputMethod(document: PageDocument): Promise<void> {
  await document.run('interceptUserKeys(false); reclaimInputMethod()');
}

/** Waits for the work until the timeout, and ignores errors. */
async function waitAtMost(timeoutMs: number, work: Promise<unknown>): Promise<void> {
  await Promise.race([work.catch(() => {}), sleep(timeoutMs, undefined, { ref: false })]);
}
