import type { Environment } from '../common/environment.ts';
import { errorClassOf } from '../common/errors.ts';
import { webProfilePath } from '../harness/index.ts';
import type { Platform } from '../platform/index.ts';
import { createAccount } from './account.ts';
import { webImportProgress } from './channels.ts';
import type { AppContext } from './context.ts';
import { initializeDesktopService } from './crash/crash-capture.ts';
import { createDiagnostics } from './diagnostics/diagnostics.ts';
import { showUnexpectedError } from './errors.ts';
import { createHarnessLaunch } from './harness-launch.ts';
import { createMainWindow } from './main-window.ts';
import { createAgentNotifications } from './notifications/notifications.ts';
import { DesktopStorageManager } from './page-storage.ts';
import { harnessLocale, ravkHomePath } from './preferences.ts';
import { createRecovery } from './recovery/recovery.ts';
import { createStartupFailurePage, type StartupFailurePage } from './startup-failure-page.ts';
import { createUpdates } from './updates.ts';
import { createWebImport, type WebImport } from './web-import.ts';

/** Builds everything that the process has from its first moment. Starts nothing but the watch for crashes. */
export function createApp(platform: Platform, environment: Environment): AppContext {
  // Each is built with what stands above it, and meets the rest once the app runs.
  const app: AppContext = {
    platform,
    environment,
    // Others listen for lost processes too, and one of them may end the app.
    crashCapture: initializeDesktopService(platform),
    log: (line) => harness.note(line),
    get harness() {
      return harness;
    },
    get window() {
      return window;
    },
    get startupFailurePage() {
      return startupFailurePage;
    },
    get webImport() {
      return webImport;
    },
    get recovery() {
      return recovery;
    },
    get account() {
      return account;
    },
    get updates() {
      return updates;
    },
    get diagnostics() {
      return diagnostics;
    },
    get notifications() {
      return notifications;
    },
    get desktopStorageManager() {
      return desktopStorageManager;
    },
    servicesStand: Promise.withResolvers(),
    quitSteps: { atOnce: [], together: [], done: false },
    quitting: false,
  };
  const harness = createHarnessLaunch(app);
  const desktopStorageManager = new DesktopStorageManager(webProfilePath(ravkHomePath(app)), {
    onError: (error, context) =>
      app.log(`[desktop-storage] error during ${context}: ${errorClassOf(error)}`),
  });
  const window = createMainWindow(app);
  const recovery = createRecovery(app);
  const diagnostics = createDiagnostics(app);
  const startupFailurePage = createFailurePage(app);
  const webImport = createImportPrompt(app);
  const account = createAccount(app);
  const updates = createUpdates(app);
  const notifications = createAgentNotifications(app);
  return app;
}

function createFailurePage(app: AppContext): StartupFailurePage {
  const { platform, environment, harness, window, log } = app;
  return createStartupFailurePage({
    get wall() {
      return app.account.wall;
    },
    productName: environment.identity.productName,
    locale: () => harnessLocale(app),
    quitting: () => app.quitting,
    render: window.drawStartupFailurePage,
    restartHarness: ({ admitted }) =>
      admitted ? harness.launch() : harness.relaunchBehindTheWall(),
    reloadWindow() {
      app.recovery.resetReloadBudget();
      return window.showHarnessPage('automatic');
    },
    exportDiagnostics: app.diagnostics.exportFromFailurePage,
    runtimeReady: () => harness.url !== undefined,
    showCurrent: () =>
      void window.showCurrent('automatic').catch((error) => showUnexpectedError(app, error)),
    quit: () => platform.application.quit(),
    log,
  });
}

function createImportPrompt(app: AppContext): WebImport {
  const { environment, window, log } = app;
  return createWebImport({
    ravkHome: ravkHomePath(app),
    productName: environment.identity.productName,
    locale: () => harnessLocale(app),
    draw: window.drawWebImportPage,
    showProgress: (line) => window.push(webImportProgress, line),
    log,
  });
}
