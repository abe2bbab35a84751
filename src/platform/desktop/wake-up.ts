/** While the computer sleeps, timers stop but the clock continues. */
const CHECK_EVERY = 5000;
/** A timer that is this late means sleep. On a busy computer, the delay is shorter. */
const ASLEEP_FROM = 30_000;

/**
 * Calls `onResume` some seconds after the computer has woken from sleep. Works the same on every
 * system.
 */
export function watchForWakeUp(onResume: () => void): void {
  let last = Date.now();
  const timer = setInterval(() => {
    const late = Date.now() - last - CHECK_EVERY;
    last = Date.now();
    if (late >= ASLEEP_FROM) onResume();
  }, CHECK_EVERY);
  timer.unref();
}
