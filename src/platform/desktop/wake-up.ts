/** While the computer sleeps, timers stop but the clock continues. */
const CHECK_INTERVAL_MS = 5000;
/** A timer that is this late means sleep. On a busy computer, the delay is shorter. */
const MIN_SLEEP_MS = 30_000;

/**
 * Calls `onResume` some seconds after the computer has woken from sleep. Works the same on every
 * system.
 */
export function watchForWakeUp(onResume: () => void): void {
  let last = Date.now();
  const timer = setInterval(() => {
    const delay = Date.now() - last - CHECK_INTERVAL_MS;
    last = Date.now();
    if (delay >= MIN_SLEEP_MS) onResume();
  }, CHECK_INTERVAL_MS);
  timer.unref();
}
