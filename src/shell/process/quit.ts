import { setTimeout as delay } from 'node:timers/promises';
import { describeError } from '../../common/errors.ts';
import type { AppServices } from '../app-services.ts';
import type { CoreServices } from '../core-services.ts';

/**
 * Timeout for stopping all services. The harness is the slowest: 4 s to end by itself, and 2 s
 * after a kill.
 */
const STOP_LIMIT_MS = 10_000;

/**
 * Stop functions of all services, in the order in which the services started. Only the session
 * guard comes first, because the end of a session must not open the sign-in page again.
 */
export interface QuitSteps {
  /** Called first, one after the other. */
  readonly synchronous: (() => void)[];
  /** Called at the same time. The app quits when all of them have settled. */
  readonly parallel: (() => Promise<unknown>)[];
  started: boolean;
  /** True when all services have stopped, so that the next quit request is not held back. */
  done: boolean;
}

export function createQuitSteps(): QuitSteps {
  return { synchronous: [], parallel: [], started: false, done: false };
}

/**
 * Holds back all quit requests until everything has stopped, so that no harness stays behind. The
 * window closes at once, because work that the user does in it now would be lost.
 */
export function installQuitSequence(services: AppServices): void {
  const { platform, quitSteps, window } = services;
  platform.application.onQuitRequested((event) => {
    if (quitSteps.done) return;
    event.preventDefault();
    if (quitSteps.started) return;
    void stopEverything(services).then(() => {
      quitSteps.done = true;
      platform.application.quit();
    });
    window.current?.close();
  });
}

/** Stops all services, or gives up after a timeout. Never rejects. */
export async function stopEverything({ quitSteps, logFile, log }: CoreServices): Promise<void> {
  quitSteps.started = true;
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

/** Restarts the app. All services stop first, or two harnesses would run in the same home. */
export async function restartApp(core: CoreServices): Promise<void> {
  const { application } = core.platform;
  let mayRelaunch = true;
  application.onQuitRequested(() => {
    mayRelaunch = false;
  });
  await stopEverything(core);
  core.crashCapture?.markCleanExit();
  if (mayRelaunch) application.relaunch();
  application.exit(0);
}
