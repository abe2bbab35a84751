import { setTimeout as sleep } from 'node:timers/promises';
import { createQueue } from '../../common/queue.ts';
import type { View } from './view.ts';

/** How long a person who types on and on is waited for. */
const TYPING_LIMIT = 3000;
/** After this a page that does not take its input has to do so without the keyboard. */
const INPUT_LIMIT = 2000;

/**
 * Keys and clicks that the program sends to the views of one window.
 *
 * The browser gives a key to the view that has the keyboard, whichever it was sent to, and a click
 * takes the keyboard along. So the view borrows it for the few milliseconds of each input: one at a
 * time, and never in the middle of a word that a person types elsewhere in the window.
 */
export interface WindowInput {
  send<Result>(view: View, input: () => Promise<Result>): Promise<Result>;
  /** Somebody types in that view, or has paused. */
  tellTyping(view: object, typing: boolean): void;
}

export function createWindowInput(): WindowInput {
  const typing = new Set<object>();
  let pause = Promise.withResolvers<void>();
  const inTurn = createQueue();

  const typedElsewhere = (view: View) => [...typing].some((place) => place !== view);

  async function untilPause(view: View): Promise<void> {
    const limit = sleep(TYPING_LIMIT, 'limit', { ref: false });
    while (typedElsewhere(view)) {
      if ((await Promise.race([pause.promise, limit])) === 'limit') return;
    }
  }

  return {
    async send(view, input) {
      // The answer comes in a record, so that a page that hangs does not keep the keyboard.
      const { answer } = await inTurn(async () => {
        await untilPause(view);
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
        }
      });
      return answer;
    },
    tellTyping(view, types) {
      if (types) typing.add(view);
      else typing.delete(view);
      if (types) return;
      pause.resolve();
      pause = Promise.withResolvers();
    },
  };
}
