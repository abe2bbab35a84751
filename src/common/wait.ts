import { setTimeout } from 'node:timers/promises';

/** Settles when the time has passed or the signal fires, whichever is first. Never fails. */
export type Wait = (milliseconds: number, signal: AbortSignal) => Promise<void>;

export const wait: Wait = (milliseconds, signal) =>
  setTimeout(milliseconds, undefined, { signal }).catch(() => undefined);
