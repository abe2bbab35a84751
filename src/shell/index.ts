import { join } from 'node:path';
import { prewarmShellEnvironment } from '../harness/index.ts';
import type { Platform } from '../platform/index.ts';
import { createApp } from './app.ts';
import { bootstrap } from './bootstrap.ts';
import type { AppContext } from './context.ts';
import { showUnexpectedError } from './errors.ts';
import { chooseEnvironment, configureAppIdentity } from './identity.ts';
import { iconName } from './installation.ts';
import {
  openHarness,
  raiseWindowWithoutStealingFocus,
  runningHarnessUrl,
  showSplash,
} from './main-window.ts';
import { installQuitSequence, type QuitSteps } from './quit.ts';

/** A browser that ends again this soon would go on doing so. */
const LOSSES_APART_MS = 60_000;

/** The whole life of the process. */
export function runApp(platform: Platform): void {
  const { application } = platform;
  const environment = chooseEnvironment(application, process.env);
  configureAppIdentity(application, environment);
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
  const quitSteps: QuitSteps = { atOnce: [], together: [] };
  installQuitSequence(app, quitSteps);
  followApplication(app);
  application
    .start()
    .then(() => bootstrap(app, quitSteps))
    .catch((error) => {
      // On the way out, what was still being built finds its ground gone.
      if (app.quitting) return;
      showUnexpectedError(app, error);
      application.quit();
    });
}

function followApplication(app: AppContext): void {
  const { application, presentedSystem } = app.platform;
  const reportError = (error: unknown) => showUnexpectedError(app, error);

  application.onSecondInstance(() => void showAgain(app).catch(reportError));
  application.onAllWindowsClosed(() => {
    if (presentedSystem !== 'darwin') application.quit();
  });

  let lastLoss = Number.NEGATIVE_INFINITY;
  application.onBrowserLost(() => {
    app.mainWindow = undefined;
    if (app.quitting) return;
    const again = performance.now() - lastLoss < LOSSES_APART_MS;
    lastLoss = performance.now();
    if (again) {
      console.error('[desktop] The browser under the app ended twice within a minute; quitting.');
      application.quit();
      return;
    }
    app.log('[desktop] the browser under the app ended; starting it again');
    app.browserLost = true;
    application
      .start()
      .then(() => {
        app.browserLost = false;
        return redrawCurrentPage(app);
      })
      .catch((error) => {
        reportError(error);
        application.quit();
      });
  });
}

/** A person who starts the app again wants to see it. */
async function showAgain(app: AppContext): Promise<void> {
  const { mainWindow } = app;
  const url = runningHarnessUrl(app);
  if (url && app.signInWall.admitted) await openHarness(app, url, 'user');
  else if (!mainWindow) await app.startupFailurePage.redraw();
  // Closed on Windows, and so hidden. Otherwise the page stands before them already.
  else if (!mainWindow.visible && mainWindow.page.address !== '') {
    raiseWindowWithoutStealingFocus(app, mainWindow, 'user');
  }
}

/** The harness went on without its window. */
async function redrawCurrentPage(app: AppContext): Promise<void> {
  const url = runningHarnessUrl(app);
  if (app.startupFailurePage.visible) await app.startupFailurePage.redraw();
  else if (app.signInGate.waiting) await app.signInGate.redrawSignInGate();
  else if (url) await openHarness(app, url);
  else await showSplash(app);
}
