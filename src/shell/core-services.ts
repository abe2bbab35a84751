import { createSignInWall, type SignInWall } from '../account/index.ts';
import type { Environment } from '../common/environment.ts';
import { errorClassOf } from '../common/errors.ts';
import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import {
  createHarnessLog,
  type HarnessLog,
  recoverHome,
  webProfilePath,
} from '../harness/index.ts';
import type { Platform } from '../platform/index.ts';
import { type CrashCapture, initializeDesktopService } from './crash/crash-capture.ts';
import { deskLogFilePath, ravkHomePath } from './paths.ts';
import { harnessLocale } from './preferences.ts';
import { createQuitSteps, type QuitSteps } from './process/quit.ts';
import { DesktopStorageManager } from './window/page-storage.ts';
import { createWindowContent, type WindowContent } from './window/window-content.ts';

/** Services that are created first. They use no subsystem. */
export interface CoreServices {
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
  readonly windowContent: WindowContent;
  readonly desktopStorageManager: DesktopStorageManager;
  /** Settled once every service stands. A harness learns of them at its start, so none starts before. */
  readonly servicesReady: PromiseWithResolvers<void>;
  /** Where each service adds its end, beside its start. */
  readonly quitSteps: QuitSteps;
  /** Never taken back. */
  readonly quitting: () => boolean;
}

export function createCoreServices(platform: Platform, environment: Environment): CoreServices {
  const { application } = platform;
  const harnessHome = ravkHomePath({ platform });
  const logFile = createHarnessLog(deskLogFilePath({ platform }), !application.packaged);
  const log = logFile.write;
  const quitSteps = createQuitSteps();
  recoverHome(harnessHome, log);
  const desktopStorageManager = new DesktopStorageManager(webProfilePath(harnessHome), {
    onError: (error, context) =>
      log(`[desktop-storage] error during ${context}: ${errorClassOf(error)}`),
  });
  quitSteps.synchronous.push(() => desktopStorageManager.flushSync());
  return Object.freeze<CoreServices>({
    platform,
    environment,
    userData: application.path('userData'),
    log,
    logFile,
    // Others listen for lost processes too, and one of them may end the app.
    crashCapture: initializeDesktopService(platform),
    locale: () => harnessLocale({ platform }),
    wall: createSignInWall({ log: (line) => log(`[desktop] ${line}`) }),
    windowContent: createWindowContent(),
    desktopStorageManager,
    servicesReady: Promise.withResolvers(),
    quitSteps,
    quitting: () => quitSteps.begun,
  });
}
