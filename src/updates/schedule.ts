import type { Unsubscribe } from '../common/signal.ts';

const UPDATE_STARTUP_DELAY_MS = 15_000;
/** Random delay, so that users who start work at the same time don't all send requests at once. */
const UPDATE_STARTUP_JITTER_MS = 15_000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60_000;

/**
 * Checks for updates shortly after the start, every six hours, and after a long sleep. Returns a
 * function that stops this.
 */
export function scheduleUpdateChecks(options: {
  readonly check: () => void;
  /** Time of the last check in milliseconds. 0 before the first one. */
  readonly lastCheckedAt: () => number;
  readonly onResume: (listener: () => void) => Unsubscribe;
  readonly pace: number;
}): () => void {
  const { check, lastCheckedAt, pace } = options;
  const delay = UPDATE_STARTUP_DELAY_MS + Math.random() * UPDATE_STARTUP_JITTER_MS;
  const interval = UPDATE_CHECK_INTERVAL_MS * pace;
  const first = setTimeout(check, delay * pace);
  const next = setInterval(check, interval);
  const stopListening = options.onResume(() => {
    const elapsed = Date.now() - lastCheckedAt();
    // Negative if the clock was set back. Waiting for it to catch up could take very long.
    if (elapsed < 0 || elapsed >= interval) check();
  });
  return () => {
    clearTimeout(first);
    clearInterval(next);
    stopListening();
  };
}
