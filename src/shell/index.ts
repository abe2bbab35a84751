import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { prewarmShellEnvironment } from '../harness/index.ts';
import { createPlatform } from '../platform/index.ts';
import { type App, type AppServices, createApp } from './app-services.ts';
import { bootstrap } from './bootstrap.ts';
import { type CoreServices, createCoreServices } from './core-services.ts';
import { exitWithUnexpectedError, showUnexpectedError } from './errors.ts';
import { configureApplicationLocale } from './preferences.ts';
import { chooseEnvironment, configureAppIdentity } from './process/identity.ts';
import { iconName } from './process/installation.ts';
import {
  followSecondInstances,
  installLaunchProtocol,
  isDaemonLaunch,
} from './process/launch-links.ts';
import { installQuitSequence } from './process/quit.ts';
import { browserCrashedAgain } from './texts.ts';

/** If the browser ends twice within this time, the app gives up restarting it. */
const CRASH_LOOP_MS = 60_000;

/** Runs the app, from the start of its process to the end. */
export function runApp(): void {
  let core: CoreServices | undefined;
  // Logs to the console until the log file is known. An installed app has no console.
  const platform = createPlatform((line) => (core ? core.log(line) : console.error(line)));
  const { application } = platform;
  if (isDaemonLaunch(process.env, platform.realSystem)) {
    application.exit(0);
    return;
  }
  const environment = chooseEnvironment(application, process.env);
  configureAppIdentity(application, environment);
  configureApplicationLocale({ platform });
  // The harness gets another port if this one is taken. Its page then starts a little later.
  application.setPageOrigin(`http://127.0.0.1:${environment.identity.ports.harness}`);
  application.setIcon(join(application.resourcesDirectory, iconName(platform)));

  if (!application.requestSingleInstanceLock()) {
    console.warn(
      '[desktop] Another instance is already running; focusing existing window and exiting.',
    );
    application.exit(0);
    return;
  }
  core = createCoreServices(platform, environment);
  const app = createApp(core);
  const { services, recovery } = app;
  const { gpuFallback } = recovery;
  gpuFallback.configureGpuFallback();
  gpuFallback.installGpuFallbackWatch();
  installQuitSequence(services);
  followApplication(services);
  followSecondInstances(services);
  // The browser and the agent both take long to start, so they start side by side.
  Promise.all([startAgent(app), startBrowser(services)]).catch((error) => {
    // While the app quits, unfinished startup steps fail because the core services are gone.
    if (services.quitting()) return;
    services.crashCapture?.startupFailed(error);
    exitWithUnexpectedError(services, error);
  });
}

async function startAgent(app: App): Promise<void> {
  // Lets `startBrowser` start the browser's process first, because the rest blocks for a while.
  await nextTurn();
  // The user's shell profile can be slow, so it is read before the harness needs it.
  void prewarmShellEnvironment();
  void installLaunchProtocol(app.services);
  await bootstrap(app);
}

async function startBrowser(services: AppServices): Promise<void> {
  await services.platform.application.start();
  services.window.resume().catch((error) => showUnexpectedError(services, error));
}

function followApplication(services: AppServices): void {
  const { application, presentedSystem } = services.platform;
  const { window } = services;

  application.onAllWindowsClosed(() => {
    if (presentedSystem !== 'darwin') application.quit();
  });

  let lastCrashAt = Number.NEGATIVE_INFINITY;
  application.onBrowserLost(() => {
    window.suspend();
    if (services.quitting()) return;
    const isCrashLoop = performance.now() - lastCrashAt < CRASH_LOOP_MS;
    lastCrashAt = performance.now();
    if (isCrashLoop) {
      exitWithUnexpectedError(services, browserCrashedAgain[services.locale()]);
      return;
    }
    services.log('[desktop] the browser under the app ended; starting it again');
    application
      .start()
      .then(window.resume)
      .catch((error) => exitWithUnexpectedError(services, error));
  });
}
