import { createSignInWall, type SignInWall } from '../account/index.ts';
import { removeTemporaryFiles } from '../common/atomic-files.ts';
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

/** Services that are created first. Of the subsystems, they use only `account` and `harness`. */
export interface CoreServices {
  readonly platform: Platform;
  readonly environment: Environment;
  /** Folder for all data of the app. */
  readonly userData: string;
  /** Writes to harness.log. */
  readonly log: Log;
  readonly logFile: HarnessLog;
  /** Undefined in a development build. */
  readonly crashCapture: CrashCapture | undefined;
  /**
   * Returns the user's language. It is read at each call, because users change it in the agent's
   * page.
   */
  readonly locale: () => Language;
  readonly wall: SignInWall;
  readonly windowContent: WindowContent;
  readonly desktopStorageManager: DesktopStorageManager;
  /**
   * Resolves when every service has started. The harness gets the services' addresses when it is
   * spawned, so it starts only after this.
   */
  readonly servicesReady: PromiseWithResolvers<void>;
  /** Each service registers its stop function here when it starts. */
  readonly quitSteps: QuitSteps;
  /** Returns true as soon as the app has begun to quit. */
  readonly quitting: () => boolean;
}

export function createCoreServices(platform: Platform, environment: Environment): CoreServices {
  const { application } = platform;
  const harnessHome = ravkHomePath({ platform });
  const logFile = createHarnessLog(deskLogFilePath({ platform }), !application.packaged);
  const log = logFile.write;
  const quitSteps = createQuitSteps();
  recoverHome(harnessHome, log);
  removeTemporaryFiles(application.path('userData'));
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
    // Must subscribe to lost processes first, because a later listener may end the app.
    crashCapture: initializeDesktopService(platform),
    locale: () => harnessLocale({ platform }),
    wall: createSignInWall({ log: (line) => log(`[desktop] ${line}`) }),
    windowContent: createWindowContent(),
    desktopStorageManager,
    servicesReady: Promise.withResolvers(),
    quitSteps,
    quitting: () => quitSteps.started,
  });
}
