import type { Unsubscribe } from '../common/signal.ts';

const UPDATE_STARTUP_DELAY_MS = 15_000;
/** Not everybody who starts work at nine asks in the same second. */
const UPDATE_STARTUP_JITTER_MS = 15_000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60_000;

/** Checks in the background: some seconds from now, every six hours, and after a long sleep. */
export function scheduleUpdateChecks(options: {
  readonly check: () => void;
  /** In milliseconds; 0 before the first. */
  readonly lastCheckedAt: () => number;
  readonly onResume: (listener: () => void) => Unsubscribe;
  readonly pace: number;
}): () => void {
  const { check, lastCheckedAt, pace } = options;
  const delay = UPDATE_STARTUP_DELAY_MS + Math.random() * UPDATE_STARTUP_JITTER_MS;
  const apart = UPDATE_CHECK_INTERVAL_MS * pace;
  const first = setTimeout(check, delay * pace);
  const next = setInterval(check, apart);
  const stopListening = options.onResume(() => {
    const since = Date.now() - lastCheckedAt();
    // A clock that ran ahead and was set right again would hold the checks back until then.
    if (since < 0 || since >= apart) check();
  });
  return () => {
    clearTimeout(first);
    clearInterval(next);
    stopListening();
  };
}
