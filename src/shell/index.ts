import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { prewarmShellEnvironment } from '../harness/index.ts';
import { createPlatform } from '../platform/index.ts';
import { bootstrap } from './bootstrap.ts';
import { failUnexpectedly, showUnexpectedError } from './errors.ts';
import { createGround, type Ground } from './ground.ts';
import { type App, createApp, type House } from './house.ts';
import { configureApplicationLocale } from './preferences.ts';
import { chooseEnvironment, configureAppIdentity } from './process/identity.ts';
import { iconName } from './process/installation.ts';
import {
  followSecondInstances,
  installLaunchProtocol,
  isDaemonLaunch,
} from './process/launch-links.ts';
import { installQuitSequence } from './process/quit.ts';
import { browserEndsAgain } from './texts.ts';

/** A browser that ends again this soon would go on doing so. */
const LOSSES_APART_MS = 60_000;

/** The whole life of the process. */
export function runApp(): void {
  let ground: Ground | undefined;
  // Nobody reads what an installed app writes elsewhere.
  const platform = createPlatform((line) => (ground ? ground.log(line) : console.error(line)));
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
  ground = createGround(platform, environment);
  const app = createApp(ground);
  const { house, recovery } = app;
  const { gpuFallback } = recovery;
  gpuFallback.configureGpuFallback();
  gpuFallback.installGpuFallbackWatch();
  installQuitSequence(house);
  followApplication(house);
  followSecondInstances(house);
  // The browser takes its time, and so does the agent: each starts without the other.
  Promise.all([startBrowser(house), startAgent(app)]).catch((error) => {
    // On the way out, what was still being built finds its ground gone.
    if (house.quitting()) return;
    house.crashCapture?.startupFailed(error);
    failUnexpectedly(house, error);
  });
}

async function startAgent(app: App): Promise<void> {
  // The browser's process first: it is begun at once, and what follows here would keep it waiting.
  await nextTurn();
  // The person's shell profile may be slow; it is needed when the harness starts.
  void prewarmShellEnvironment();
  void installLaunchProtocol(app.house);
  await bootstrap(app);
}

async function startBrowser(house: House): Promise<void> {
  await house.platform.application.start();
  house.window.resume().catch((error) => showUnexpectedError(house, error));
}

function followApplication(house: House): void {
  const { application, presentedSystem } = house.platform;
  const { window } = house;

  application.onAllWindowsClosed(() => {
    if (presentedSystem !== 'darwin') application.quit();
  });

  let lastLoss = Number.NEGATIVE_INFINITY;
  application.onBrowserLost(() => {
    window.suspend();
    if (house.quitting()) return;
    const again = performance.now() - lastLoss < LOSSES_APART_MS;
    lastLoss = performance.now();
    if (again) {
      failUnexpectedly(house, browserEndsAgain[house.locale()]);
      return;
    }
    house.log('[desktop] the browser under the app ended; starting it again');
    application
      .start()
      .then(window.resume)
      .catch((error) => failUnexpectedly(house, error));
  });
}
