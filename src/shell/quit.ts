import { setTimeout as delay } from 'node:timers/promises';
import { describeError } from '../common/errors.ts';
import type { AppContext } from './context.ts';

/** More than the harness gets, which is the slowest: 4 s to leave, and 2 s after the kill. */
const STOP_LIMIT_MS = 10_000;

/** What quitting ends, in the order in which it was started. */
export interface QuitSteps {
  /** Ended first, at once, one after the other. */
  readonly atOnce: (() => void)[];
  /** Ended together; the quit waits until the last has settled. */
  readonly together: (() => Promise<unknown>)[];
}

/**
 * The first quit request is held back until everything has stopped, later ones meanwhile too: a
 * quit that went ahead would leave the harness behind.
 */
export function installQuitSequence(app: AppContext): void {
  let stopped = false;
  app.platform.application.onQuitRequested((event) => {
    const { quitting } = app;
    app.quitting = true;
    if (stopped) return;
    event.preventDefault();
    if (quitting) return;
    void stopEverything().then(() => {
      stopped = true;
      app.platform.application.quit();
    });
  });

  async function stopEverything(): Promise<void> {
    const failed = (error: unknown) =>
      console.warn(`[desktop] a service did not stop cleanly: ${describeError(error)}`);
    for (const stop of app.quitSteps.atOnce) {
      try {
        stop();
      } catch (error) {
        failed(error);
      }
    }
    const allStopped = Promise.all(app.quitSteps.together.map((stop) => stop().catch(failed)));
    await Promise.race([allStopped, delay(STOP_LIMIT_MS, undefined, { ref: false })]);
    await app.harness.flushLog().catch(() => {});
  }
}
