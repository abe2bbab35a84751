/** A computer that sleeps runs no timers, while its clock goes on. */
const CHECK_EVERY = 5000;
/** So late is no timer of a computer that is only busy. */
const ASLEEP_FROM = 30_000;

/** Tells when the computer has woken. Systems tell of it in ways of their own; this one serves on all. */
export function watchForWakeUp(onResume: () => void): void {
  let last = Date.now();
  const timer = setInterval(() => {
    const late = Date.now() - last - CHECK_EVERY;
    last = Date.now();
    if (late >= ASLEEP_FROM) onResume();
  }, CHECK_EVERY);
  timer.unref();
}
