import { setTimeout as sleep } from 'node:timers/promises';
import type { KeyPress } from '../../common/keys.ts';
import { createQueue } from '../../common/queue.ts';
import { pressKey } from './press-key.ts';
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
 * time, and when a person who types elsewhere in the window has paused, or has just pressed a key. The
 * next one may still come too early, and is then given back to them.
 */
export interface WindowInput {
  send<Result>(view: View, input: () => Promise<Result>, options: InputOptions): Promise<Result>;
  /** Somebody has pressed a key in that view, or has paused. */
  tellTyping(view: object, typing: boolean): void;
  /** A key has come to a page for which no person has pressed it. One like the program's own stays there. */
  giveBack(key: KeyPress): void;
}

export interface InputOptions {
  /** The one that is sent. */
  readonly key: string | undefined;
  /** Has the view's page leave all other keys alone, and tell them. */
  readonly keepStrayKeys: (keeps: boolean) => Promise<void>;
  /** It goes on with what was begun, as the second press of a double click. */
  readonly atOnce?: boolean;
}

export function createWindowInput(): WindowInput {
  const typing = new Set<object>();
  let news = Promise.withResolvers<void>();
  const inTurn = createQueue();
  /** The view that had the keyboard last. */
  let borrower: View | undefined;
  let borrowed = false;
  let returnedAt = Number.NEGATIVE_INFINITY;
  let ownKey: string | undefined;
  const strays: KeyPress[] = [];

  const typedElsewhere = (view: View) => [...typing].some((place) => place !== view);

  async function untilPause(view: View, end: number): Promise<void> {
    while (typedElsewhere(view)) {
      const silence = sleep(LONGEST_SILENCE, 'silence', { ref: false });
      const heard = await Promise.race([news.promise, silence]);
      if (heard === 'silence' || performance.now() > end) return;
    }
  }

  async function returnStrays(): Promise<void> {
    for (let key = strays.shift(); key && borrower; key = strays.shift()) {
      await pressKey(borrower.session, key).catch(() => {});
    }
  }

  return {
    async send(view, input, { key, keepStrayKeys, atOnce = false }) {
      const end = performance.now() + TYPING_LIMIT;
      // The answer comes in a record, so that a page that hangs does not keep the keyboard.
      const { answer } = await inTurn(async () => {
        if (!atOnce) await untilPause(view, end);
        borrower = view;
        ownKey = key;
        await Promise.race([keepStrayKeys(true), sleep(KEEPING_LIMIT, undefined, { ref: false })]);
        borrowed = true;
        try {
          if (!(await view.call('borrowFocus'))) {
            throw new Error('Something else in the window holds the keyboard.');
          }
          const answer = input();
          const limit = sleep(INPUT_LIMIT, undefined, { ref: false });
          await Promise.race([answer.catch(() => {}), limit]);
          return { answer };
        } finally {
          // Until then, a person's keys go to this view too.
          await view.call('returnFocus').catch(() => {});
          borrowed = false;
          returnedAt = performance.now();
          await returnStrays();
          void keepStrayKeys(false);
        }
      });
      return answer;
    },
    tellTyping(view, types) {
      if (types) typing.add(view);
      else typing.delete(view);
      news.resolve();
      news = Promise.withResolvers();
    },
    giveBack(key) {
      // Else it would come back for as long as no page of a person has the keyboard.
      const passes = borrowed || performance.now() - returnedAt < PASSING_MS;
      if (!passes || key.key === ownKey) return;
      strays.push(key);
      if (!borrowed) void returnStrays();
    },
  };
}
