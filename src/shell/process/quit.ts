import { setTimeout as delay } from 'node:timers/promises';
import { describeError } from '../../common/errors.ts';
import type { Ground } from '../ground.ts';
import type { House } from '../house.ts';

/** More than the harness gets, which is the slowest: 4 s to leave, and 2 s after the kill. */
const STOP_LIMIT_MS = 10_000;

/** What quitting ends, in the order in which it was started. */
export interface QuitSteps {
  /** Ended first, at once, one after the other. */
  readonly atOnce: (() => void)[];
  /** Ended together; the quit waits until the last has settled. */
  readonly together: (() => Promise<unknown>)[];
  begun: boolean;
  /** Nothing is left to stop, and a quit passes at once. */
  done: boolean;
}

export function createQuitSteps(): QuitSteps {
  return { atOnce: [], together: [], begun: false, done: false };
}

/**
 * The first quit request is held back until everything has stopped, later ones meanwhile too: a
 * quit that went ahead would leave the harness behind. The window goes at once, since whoever went on
 * working in it would lose that.
 */
export function installQuitSequence(house: House): void {
  const { platform, quitSteps, window } = house;
  platform.application.onQuitRequested((event) => {
    if (quitSteps.done) return;
    event.preventDefault();
    if (quitSteps.begun) return;
    void stopEverything(house).then(() => {
      quitSteps.done = true;
      platform.application.quit();
    });
    window.current?.close();
  });
}

/** Ends all that was started, within a limit. Never rejects. */
export async function stopEverything({ quitSteps, logFile, log }: Ground): Promise<void> {
  quitSteps.begun = true;
  const failed = (error: unknown) =>
    log(`[desktop] a service did not stop cleanly: ${describeError(error)}`);
  for (const stop of quitSteps.atOnce) {
    try {
      stop();
    } catch (error) {
      failed(error);
    }
  }
  const allStopped = Promise.all(quitSteps.together.map((stop) => stop().catch(failed)));
  await Promise.race([allStopped, delay(STOP_LIMIT_MS, undefined, { ref: false })]);
  await logFile.flush().catch(() => {});
}

/** Stops everything first: the harness would live on, beside the next start's, in the same home. */
export async function startAgain(ground: Ground): Promise<void> {
  const { application } = ground.platform;
  let wanted = true;
  application.onQuitRequested(() => {
    wanted = false;
  });
  await stopEverything(ground);
  ground.crashCapture?.markCleanExit();
  if (wanted) application.relaunch();
  application.exit(0);
}
