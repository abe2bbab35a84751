import {
  checkWorkspace,
  createAuthStore,
  createOrvaneAuthClient,
  createSessionManager,
  createSignInGate,
  createSignInWall,
  createSignOut,
  syncGatewayCatalogAfterSignIn,
} from '../account/index.ts';
import type { Environment } from '../common/environment.ts';
import type { Platform } from '../platform/index.ts';
import type { AppContext } from './context.ts';
import { showUnexpectedError } from './errors.ts';
import { iconName } from './installation.ts';
import {
  launchHarness,
  prewarmHarness,
  raiseSignInWall,
  relaunchBehindTheWall,
  requireRuntime,
  stopHarnessBehindTheWall,
  takePrewarm,
  webProfilePath,
} from './launch.ts';
import {
  drawOwnPage,
  drawStartupFailurePage,
  openHarness,
  raiseWindowWithoutStealingFocus,
  runningHarnessUrl,
  showHarnessPage,
  showSplash,
} from './main-window.ts';
import { DesktopStorageManager } from './page-storage.ts';
import { harnessLocale, harnessThemePreference, ravkHomePath } from './preferences.ts';
import { classifyRuntimeFailure } from './startup-failure.ts';
import { createStartupFailurePage } from './startup-failure-page.ts';
import { WindowStateManager } from './window-state.ts';

/** Builds everything that the process has from its first moment. Starts nothing. */
export function createApp(platform: Platform, environment: Environment): AppContext {
  const userData = platform.application.path('userData');
  const locale = () => harnessLocale(app);
  const quitting = () => app.quitting;
  const quit = () => platform.application.quit();
  const reportError = (error: unknown) => showUnexpectedError(app, error);

  const deferredLogLines: string[] = [];
  const log = (line: string) => {
    if (app.runtime) app.runtime.note(line);
    else deferredLogLines.push(line);
  };
  const accountLog = (line: string) => log(`[auth] ${line}`);

  const signInWall = createSignInWall({ log: (line) => log(`[desktop] ${line}`) });
  const sessionManager = createSessionManager({
    client: createOrvaneAuthClient({
      auth: environment.auth,
      request: platform.request,
      log: (line) => console.log(`[auth] ${line}`),
    }),
    store: createAuthStore(userData, { cipher: platform.secretStore, log: accountLog }),
    openExternal: platform.openExternal,
    log: accountLog,
  });
  const startupFailurePage = createStartupFailurePage({
    wall: signInWall,
    productName: environment.identity.productName,
    locale,
    quitting,
    render: (model) => drawStartupFailurePage(app, model),
    restartHarness: ({ admitted }) => (admitted ? launchHarness(app) : relaunchBehindTheWall(app)),
    reloadWindow: async () => {
      const url = runningHarnessUrl(app);
      if (url) await showHarnessPage(app, url);
    },
    runtimeReady: () => runningHarnessUrl(app) !== undefined,
    signInGateWaiting: () => signInGate.waiting,
    returnToSignInGate: () => {
      log(
        '[desktop] startup failure page closed with nobody signed in; showing the sign-in gate again',
      );
      signInGate.redrawSignInGate().catch(reportError);
    },
    quit,
    log,
  });
  const signInGate = createSignInGate({
    session: sessionManager,
    wall: signInWall,
    checkWorkspace: (accessToken) =>
      checkWorkspace({
        appOrigin: environment.auth.appOrigin,
        accessToken,
        request: platform.request,
      }),
    locale,
    quitting,
    quit,
    log,
    drawLoginPage: (model) =>
      drawOwnPage(app, {
        name: 'login',
        query: {
          state: JSON.stringify(model),
          icon: iconName(platform),
          theme: harnessThemePreference(app),
        },
      }),
    summonWindow: () => {
      if (app.mainWindow) raiseWindowWithoutStealingFocus(app, app.mainWindow, 'user');
    },
    showSplash: () => showSplash(app),
    startupFailurePageVisible: () => startupFailurePage.visible,
    prewarmHarness: () => void prewarmHarness(app).catch(reportError),
    takePrewarm: () => takePrewarm(app),
    syncGatewayCatalogAfterSignIn: () => syncGatewayCatalogAfterSignIn(app.gatewayBroker),
    launchHarness: () => launchHarness(app),
    harnessSnapshot: () => requireRuntime(app).snapshot(),
    openHarness: (url) => openHarness(app, url),
    showRuntimeFailure: async (snapshot) => {
      await startupFailurePage.show(classifyRuntimeFailure(snapshot));
    },
  });
  const signOut = createSignOut({
    session: sessionManager,
    wall: signInWall,
    locale,
    quitting,
    harnessHome: ravkHomePath({ platform }),
    log,
    showMessage: (message) => platform.dialogs.showMessage(message, app.mainWindow),
    showUnexpectedError: reportError,
    raiseSignInWall: () => raiseSignInWall(app),
    stopHarnessBehindTheWall: () => stopHarnessBehindTheWall(app),
    erasePageStorage: async () => {
      app.desktopStorageManager.erase();
      await app.mainWindow?.page.eraseStoredData();
    },
    openSignInGate: signInGate.openSignInGate,
    onFinished: () => void app.sessionGuard?.revalidate(),
  });

  const app: AppContext = {
    platform,
    environment,
    log,
    deferredLogLines,
    signInWall,
    sessionManager,
    signInGate,
    signOut,
    startupFailurePage,
    desktopStorageManager: new DesktopStorageManager(webProfilePath({ platform }), {
      onError: (error, context) =>
        console.error(`[desktop-storage] error during ${context}:`, error),
    }),
    windowState: new WindowStateManager(userData, platform.workAreas),
    runtime: undefined,
    sessionGuard: undefined,
    gatewayBroker: undefined,
    mainWindow: undefined,
    browserLost: false,
    mainWindowNavigationVersion: 0,
    harnessLaunchOperation: undefined,
    harnessPrewarmOperation: undefined,
    harnessPrewarmAbandoned: false,
    quitting: false,
  };
  return app;
}
