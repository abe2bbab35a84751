import { setTimeout as delay } from 'node:timers/promises';
import { describeError } from '../../common/errors.ts';
import type { AppServices } from '../app-services.ts';
import type { CoreServices } from '../core-services.ts';

/** More than the harness gets, which is the slowest: 4 s to leave, and 2 s after the kill. */
const STOP_LIMIT_MS = 10_000;

/** What quitting ends, in the order in which it was started. */
export interface QuitSteps {
  /** Ended first, at once, one after the other. */
  readonly synchronous: (() => void)[];
  /** Ended together; the quit waits until the last has settled. */
  readonly parallel: (() => Promise<unknown>)[];
  begun: boolean;
  /** Nothing is left to stop, and a quit passes at once. */
  done: boolean;
}

export function createQuitSteps(): QuitSteps {
  return { synchronous: [], parallel: [], begun: false, done: false };
}

/**
 * The first quit request is held back until everything has stopped, later ones meanwhile too: a
 * quit that went ahead would leave the harness behind. The window goes at once, since whoever went on
 * working in it would lose that.
 */
export function installQuitSequence(services: AppServices): void {
  const { platform, quitSteps, window } = services;
  platform.application.onQuitRequested((event) => {
    if (quitSteps.done) return;
    event.preventDefault();
    if (quitSteps.begun) return;
    void stopEverything(services).then(() => {
      quitSteps.done = true;
      platform.application.quit();
    });
    window.current?.close();
  });
}

/** Ends all that was started, within a limit. Never rejects. */
export async function stopEverything({ quitSteps, logFile, log }: CoreServices): Promise<void> {
  quitSteps.begun = true;
  const failed = (error: unknown) =>
    log(`[desktop] a service did not stop cleanly: ${describeError(error)}`);
  for (const stop of quitSteps.synchronous) {
    try {
      stop();
    } catch (error) {
      failed(error);
    }
  }
  const allStopped = Promise.all(quitSteps.parallel.map((stop) => stop().catch(failed)));
  await Promise.race([allStopped, delay(STOP_LIMIT_MS, undefined, { ref: false })]);
  await logFile.flush().catch(() => {});
}

/** Stops everything first: the harness would live on, beside the next start's, in the same home. */
export async function restartApp(core: CoreServices): Promise<void> {
  const { application } = core.platform;
  let wanted = true;
  application.onQuitRequested(() => {
    wanted = false;
  });
  await stopEverything(core);
  core.crashCapture?.markCleanExit();
  if (wanted) application.relaunch();
  application.exit(0);
}
