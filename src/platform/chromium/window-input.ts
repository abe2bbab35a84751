import { setTimeout as sleep } from 'node:timers/promises';
import { createQueue } from '../../common/queue.ts';
import type { InterceptedKey } from './bridge-channel.ts';
import type { PageDocument } from './documents.ts';
import { sendKeyPress } from './send-key-press.ts';
import type { View } from './view.ts';

/** How long a person who types on and on is waited for. */
const TYPING_LIMIT = 10_000;
/** A page that has told nothing for so long hangs. */
const LONGEST_SILENCE = 1000;
/** After this a page that does not take its input has to do so without the keyboard. */
const INPUT_LIMIT = 2000;
/** Until then a page has to say that it keeps a person's keys; one that hangs gets none anyway. */
const KEEPING_LIMIT = 500;
/** The keyboard passes from one part of the window to another by several processes. */
const PASSING_MS = 500;

/**
 * Keys and clicks that the program sends to the views of one window.
 *
 * The browser gives a key to the view that has the keyboard, whichever it was sent to, and a click
 * takes the keyboard along. So the view borrows it for the few milliseconds of each input: one at a
 * time, and when a person who types elsewhere in the window has paused, or after a while right behind
 * one of their keys. No page hears of those that they press meanwhile: they get them back in their order.
 */
export interface WindowInput {
  send<Result>(view: View, input: () => Promise<Result>, options: InputOptions): Promise<Result>;
  /** One of the window's views shows it from now on. */
  addDocument(document: PageDocument): void;
  /** Somebody has pressed a key in that view, or has paused. */
  setTyping(view: object, typing: boolean, document: PageDocument | undefined): void;
  /** A person's key that no page has heard of. One like the program's own stays where it is. */
  returnKey(stray: InterceptedKey): void;
}

export interface InputOptions {
  /** Which the view shows. */
  readonly document: PageDocument | undefined;
  /** The key that is sent, if one is. */
  readonly key: string | undefined;
  /** It goes on with what was begun, as the second press of a double click. */
  readonly atOnce: boolean;
}

export function createWindowInput(): WindowInput {
  const typing = new Set<object>();
  /** Where a person has typed last. */
  let typist: { readonly view: object; readonly document: PageDocument | undefined } | undefined;
  /** All that the window shows: a person may turn to any of them at any moment. */
  const shown = new Set<PageDocument>();
  let news = Promise.withResolvers<void>();
  const inTurn = createQueue();
  /** The view that had the keyboard last. */
  let borrower: View | undefined;
  let borrowed = false;
  let returnedAt = Number.NEGATIVE_INFINITY;
  let ownKey: string | undefined;
  const interceptedKeys: InterceptedKey[] = [];

  const typedElsewhere = (view: View) => [...typing].some((place) => place !== view);

  async function untilPause(view: View, end: number): Promise<void> {
    while (typedElsewhere(view)) {
      const silence = sleep(LONGEST_SILENCE, 'silence', { ref: false });
      const heard = await Promise.race([news.promise, silence]);
      if (heard === 'silence' || performance.now() > end) return;
    }
  }

  /** What is typed in the document meanwhile waits in the same line. */
  async function returnStrays(keeper?: PageDocument): Promise<void> {
    const end = performance.now() + INPUT_LIMIT;
    while (borrower && interceptedKeys.length > 0 && performance.now() < end) {
      const { session } = borrower;
      const line = interceptedKeys.splice(0).sort((one, other) => one.at - other.at);
      const keys = line.map(({ key }) => key);
      const names = keys.map(({ key }) => key);
      await within(KEEPING_LIMIT, keepKeys(keeper, names));
      await within(INPUT_LIMIT, Promise.all(keys.map((key) => sendKeyPress(session, key))));
    }
  }

  return {
    async send(view, input, { document, key, atOnce }) {
      const end = performance.now() + TYPING_LIMIT;
      // The answer comes in a record, so that a page that hangs does not keep the keyboard.
      const { answer } = await inTurn(async () => {
        if (!atOnce) await untilPause(view, end);
        const keeper = typist?.view === view ? undefined : typist?.document;
        const others = [...shown].filter((other) => other !== document);
        ownKey = key;
        borrower = view;
        borrowed = true;
        const own = key === undefined ? [] : [key];
        await within(
          KEEPING_LIMIT,
          Promise.all([keepKeys(document, own), ...others.map(standAside)]),
        );
        try {
          if (!(await view.call('borrowFocus'))) {
            throw new Error('Something else in the window holds the keyboard.');
          }
          const answer = input();
          await within(INPUT_LIMIT, answer);
          return { answer };
        } finally {
          // Until then, a person's keys go to this view too.
          await view.call('returnFocus').catch(() => {});
          await returnStrays(keeper);
          await within(KEEPING_LIMIT, Promise.all([document, ...others].map(releaseKeys)));
          borrowed = false;
          returnedAt = performance.now();
          await returnStrays();
        }
      });
      return answer;
    },
    addDocument(document) {
      if (shown.has(document)) return;
      shown.add(document);
      document.onGone(() => void shown.delete(document));
    },
    setTyping(view, types, document) {
      if (types) {
        typing.add(view);
        typist = { view, document };
      } else typing.delete(view);
      news.resolve();
      news = Promise.withResolvers();
    },
    returnKey(stray) {
      // Else it would come back for as long as no page of a person has the keyboard.
      const passes = borrowed || performance.now() - returnedAt < PASSING_MS;
      if (!passes || stray.key.key === ownKey) return;
      interceptedKeys.push(stray);
      if (!borrowed) void returnStrays();
    },
  };
}

/** Has the page leave alone, and tell, all keys but those that the program sends. */
async function keepKeys(document: PageDocument | undefined, own: readonly string[]): Promise<void> {
  await document?.run(`interceptUserKeys(true, ${JSON.stringify(own)})`);
}

/** The input is for another page. A frame that has the keyboard is told of, and gets it back. */
async function standAside(document: PageDocument): Promise<void> {
  await document.run('tellFrameFocus(); interceptUserKeys(true)');
}

async function releaseKeys(document: PageDocument | undefined): Promise<void> {
  await document?.run('interceptUserKeys(false)');
}

/** However it ends. */
async function within(limit: number, work: Promise<unknown>): Promise<void> {
  await Promise.race([work.catch(() => {}), sleep(limit, undefined, { ref: false })]);
}
