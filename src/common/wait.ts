import { setTimeout } from 'node:timers/promises';

/** The longest that a timer can wait: with more it would not wait at all. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/** Settles when the time has passed or the signal fires, whichever is first. Never fails. */
export type Wait = (milliseconds: number, signal: AbortSignal) => Promise<void>;

export const wait: Wait = (milliseconds, signal) =>
  setTimeout(milliseconds, undefined, { signal }).catch(() => undefined);

/** Holds up the whole process: for what has to be done before anything else goes on. */
export function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

/** No more of the time passes at once, however late the timer comes. */
const STEP_MS = 1000;

/** Fires when the time has passed. Time that the computer sleeps does not count. */
export function awakeTimeout(milliseconds: number): AbortSignal {
  const over = new AbortController();
  const step = Math.min(STEP_MS, milliseconds);
  let left = milliseconds;
  const timer = setInterval(() => {
    left -= step;
    if (left > 0) return;
    clearInterval(timer);
    over.abort(new Error('It took too long.'));
  }, step).unref();
  return over.signal;
}

/** Waits for the last of them, and then rejects with the first failure. */
export async function settleAll(steps: Iterable<Promise<unknown>>): Promise<void> {
  const outcomes = await Promise.allSettled(steps);
  const failure = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failure) throw failure.reason;
}
