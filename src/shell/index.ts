import { join } from 'node:path';
import { prewarmShellEnvironment } from '../harness/index.ts';
import { createPlatform } from '../platform/index.ts';
import { createApp } from './app.ts';
import { bootstrap } from './bootstrap.ts';
import type { AppContext } from './context.ts';
import { failUnexpectedly, showUnexpectedError } from './errors.ts';
import { chooseEnvironment, configureAppIdentity } from './identity.ts';
import { iconName } from './installation.ts';
import { followSecondInstances, installLaunchProtocol, isDaemonLaunch } from './launch-links.ts';
import { configureApplicationLocale, harnessLocale } from './preferences.ts';
import { installQuitSequence } from './quit.ts';
import { browserEndsAgain } from './texts.ts';

/** A browser that ends again this soon would go on doing so. */
const LOSSES_APART_MS = 60_000;

/** The whole life of the process. */
export function runApp(): void {
  let running: AppContext | undefined;
  // Nobody reads what an installed app writes elsewhere.
  const platform = createPlatform((line) => (running ? running.log(line) : console.error(line)));
  const { application } = platform;
  if (isDaemonLaunch(process.env, platform.realSystem)) {
    application.exit(0);
    return;
  }
  const environment = chooseEnvironment(application, process.env);
  configureAppIdentity(application, environment);
  configureApplicationLocale({ platform });
  application.setIcon(join(application.resourcesDirectory, iconName(platform)));

  if (!application.requestSingleInstanceLock()) {
    console.warn(
      '[desktop] Another instance is already running; focusing existing window and exiting.',
    );
    application.exit(0);
    return;
  }
  // The person's shell profile may be slow; it is needed when the harness starts.
  void prewarmShellEnvironment();

  const app = createApp(platform, environment);
  running = app;
  const { gpuFallback } = app.recovery;
  gpuFallback.configureGpuFallback();
  gpuFallback.installGpuFallbackWatch();
  installQuitSequence(app);
  followApplication(app);
  followSecondInstances(app);
  void installLaunchProtocol(app);
  // The browser takes its time, and so does the agent: each starts without the other.
  Promise.all([startBrowser(app), bootstrap(app)]).catch((error) => {
    // On the way out, what was still being built finds its ground gone.
    if (app.quitting) return;
    app.crashCapture?.startupFailed(error);
    failUnexpectedly(app, error);
  });
}

async function startBrowser(app: AppContext): Promise<void> {
  await app.platform.application.start();
  app.window.resume().catch((error) => showUnexpectedError(app, error));
}

function followApplication(app: AppContext): void {
  const { application, presentedSystem } = app.platform;
  const { window } = app;

  application.onAllWindowsClosed(() => {
    if (presentedSystem !== 'darwin') application.quit();
  });

  let lastLoss = Number.NEGATIVE_INFINITY;
  application.onBrowserLost(() => {
    window.suspend();
    if (app.quitting) return;
    const again = performance.now() - lastLoss < LOSSES_APART_MS;
    lastLoss = performance.now();
    if (again) {
      failUnexpectedly(app, browserEndsAgain[harnessLocale(app)]);
      return;
    }
    app.log('[desktop] the browser under the app ended; starting it again');
    application
      .start()
      .then(window.resume)
      .catch((error) => failUnexpectedly(app, error));
  });
}
