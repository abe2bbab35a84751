import { createSignInWall, type SignInWall } from '../account/index.ts';
import type { Environment } from '../common/environment.ts';
import { errorClassOf } from '../common/errors.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import { createHarnessLog, finishSwap, type HarnessLog, webProfilePath } from '../harness/index.ts';
import type { Platform } from '../platform/index.ts';
import { type CrashCapture, initializeDesktopService } from './crash/crash-capture.ts';
import { deskLogFilePath, ravkHomePath } from './paths.ts';
import { harnessLocale } from './preferences.ts';
import { createQuitSteps, type QuitSteps } from './process/quit.ts';
import { DesktopStorageManager } from './window/page-storage.ts';
import { createStage, type Stage } from './window/stage.ts';

/** What is there before anything else, and knows nobody above it. */
export interface Ground {
  readonly platform: Platform;
  readonly environment: Environment;
  /** The folder of everything that the app keeps. */
  readonly userData: string;
  /** Writes to harness.log. */
  readonly log: Log;
  readonly logFile: HarnessLog;
  /** Only in an installed app. */
  readonly crashCapture: CrashCapture | undefined;
  /** The person's language, read anew at each call: they choose it in the agent's pages. */
  readonly locale: () => Language;
  readonly wall: SignInWall;
  readonly stage: Stage;
  readonly desktopStorageManager: DesktopStorageManager;
  /** Settled once every service stands. A harness learns of them at its start, so none starts before. */
  readonly servicesStand: PromiseWithResolvers<void>;
  /** Where each service adds its end, beside its start. */
  readonly quitSteps: QuitSteps;
  /** Never taken back. */
  readonly quitting: () => boolean;
}

export function createGround(platform: Platform, environment: Environment): Ground {
  const { application } = platform;
  const harnessHome = ravkHomePath({ platform });
  const logFile = createHarnessLog(deskLogFilePath({ platform }), !application.packaged);
  const log = logFile.write;
  const quitSteps = createQuitSteps();
  finishSwap(harnessHome, log);
  const desktopStorageManager = new DesktopStorageManager(webProfilePath(harnessHome), {
    onError: (error, context) =>
      log(`[desktop-storage] error during ${context}: ${errorClassOf(error)}`),
  });
  quitSteps.atOnce.push(() => desktopStorageManager.flushSync());
  return Object.freeze<Ground>({
    platform,
    environment,
    userData: application.path('userData'),
    log,
    logFile,
    // Others listen for lost processes too, and one of them may end the app.
    crashCapture: initializeDesktopService(platform),
    locale: () => harnessLocale({ platform }),
    wall: createSignInWall({ log: (line) => log(`[desktop] ${line}`) }),
    stage: createStage(),
    desktopStorageManager,
    servicesStand: Promise.withResolvers(),
    quitSteps,
    quitting: () => quitSteps.begun,
  });
}
