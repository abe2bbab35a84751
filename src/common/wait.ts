import { setTimeout } from 'node:timers/promises';

/** The longest delay that a timer supports. With a longer one, it would fire at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/** Resolves after the delay or when the signal aborts. Never rejects. */
export type Wait = (milliseconds: number, signal: AbortSignal) => Promise<void>;

export const wait: Wait = (milliseconds, signal) =>
  setTimeout(milliseconds, undefined, { signal }).catch(() => undefined);

/** Blocks the whole process. Only for steps that must finish before anything else runs. */
export function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

/** Each tick counts as this much time, even if it comes late because the computer was asleep. */
const TICK_MS = 1000;

/** Returns a signal that aborts after this time, not counting time when the computer sleeps. */
export function awakeTimeout(milliseconds: number): AbortSignal {
  const controller = new AbortController();
  const step = Math.min(TICK_MS, milliseconds);
  let left = milliseconds;
  const timer = setInterval(() => {
    left -= step;
    if (left > 0) return;
    clearInterval(timer);
    controller.abort(new Error('It took too long.'));
  }, step).unref();
  return controller.signal;
}

/** Waits for all promises to settle, and then rejects with the first failure. */
export async function settleAll(steps: Iterable<Promise<unknown>>): Promise<void> {
  const outcomes = await Promise.allSettled(steps);
  const failure = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failure) throw failure.reason;
}

/** Waits for the work, but not longer than this. Ignores its result and its errors. */
export async function waitAtMost(milliseconds: number, work: Promise<unknown>): Promise<void> {
  const timeout = setTimeout(milliseconds, undefined, { ref: false });
  await Promise.race([work.catch(() => {}), timeout]);
}
