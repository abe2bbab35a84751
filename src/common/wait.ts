import { setTimeout } from 'node:timers/promises';

/** The longest that a timer can wait: with more it would not wait at all. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/** Settles when the time has passed or the signal fires, whichever is first. Never fails. */
export type Wait = (milliseconds: number, signal: AbortSignal) => Promise<void>;

export const wait: Wait = (milliseconds, signal) =>
  setTimeout(milliseconds, undefined, { signal }).catch(() => undefined);
