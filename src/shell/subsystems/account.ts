import {
  checkWorkspace,
  createAuthStore,
  createCreditUsageChangeSignal,
  createCreditUsageReader,
  createGatewayStatusService,
  createModelGateway,
  createOrvaneAuthClient,
  createSessionListeners,
  createSessionManager,
  createSignInGate,
  createSignOut,
  creditUsageChanged,
  gatewayBaseUrl,
  registerAccountRequests,
  resumeErasing,
  type SessionGuard,
  type SessionListener,
  type SessionManager,
  type SignInGate,
  signedOutNotice,
  startSessionGuard,
  watchSessionDuringBoot,
} from '../../account/index.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import { describeError } from '../../common/errors.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { settleAll } from '../../common/wait.ts';
import { APP_PARTITION } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import { deleteCrashReports } from '../crash/crash-report.ts';
import { showUnexpectedError } from '../errors.ts';
import type { Harness } from '../harness/harness.ts';
import { launchRootPath, ravkHomePath } from '../paths.ts';
import { restartApp } from '../process/quit.ts';
import { classifyRuntimeFailure } from '../startup-failure/failure-model.ts';
import type { StartupFailure } from '../startup-failure/startup-failure.ts';
import type { WebImport } from '../web-import/web-import.ts';
import type { MainWindow } from '../window/main-window.ts';
import { pageWithState, splashPage } from '../window/window-content.ts';

/** The user's sign-in: who is signed in, signing in, and signing out. */
export interface Account {
  readonly session: SessionManager;
  readonly signInGate: SignInGate;
  /** Restores the session of the last run. Raises the sign-in wall if there is none. */
  restore(): void;
  /** Returns the tokens of the stored session. */
  secrets(): readonly string[];
  addSessionListener(listener: SessionListener): void;
  /** Signs out because the user asked for it. Asks for confirmation, and shows errors. */
  signOutAndReturnToGate(): Promise<void>;
  /** Starts the account's background work. Resolves when the agent's models are loaded. */
  start(): Promise<void>;
  /**
   * Makes every later end of a session lead back to the sign-in page. Until this call, it only
   * raises the sign-in wall. Call right before the start first checks whether a user is signed in.
   */
  guardSession(): void;
}

/** Time that a quit waits for requests to the auth server. */
const LAST_REQUESTS_TIMEOUT_MS = 3000;

export function createAccount(
  core: CoreServices,
  harness: Harness,
  window: MainWindow,
  requests: PageRequestRegistry,
  { webImport, failure }: { readonly webImport: WebImport; readonly failure: StartupFailure },
): Account {
  const { platform, environment, userData, log, locale, wall, windowContent, quitSteps, quitting } =
    core;
  const reportError = (error: unknown) => showUnexpectedError(core, error);
  const accountLog = (line: string) => log(`[auth] ${line}`);
  const sessionLog = (line: string) => log(`[desktop] session: ${line}`);
  const sessionListeners = createSessionListeners(log);
  const background = createBackgroundWork();
  let guard: SessionGuard | undefined;
  let endBootWatch = () => {};

  const store = createAuthStore(userData, {
    cipher: platform.secretStore,
    log: accountLog,
  });
  const session = createSessionManager({
    client: createOrvaneAuthClient({
      auth: environment.auth,
      request: platform.request,
      log: accountLog,
    }),
    store,
    openExternal: platform.openExternal,
    track: background.track,
    log: accountLog,
  });
  const creditUsageSignal = createCreditUsageChangeSignal({
    notify: () => window.push(creditUsageChanged),
    log,
  });
  const gateway = createModelGateway({
    session,
    environment,
    chosenGatewayUrl: process.env.ZAVRO_GATEWAY_URL,
    locale,
    log,
    onBilledRequestEnd: creditUsageSignal.note,
  });

  function raiseWall(): void {
    wall.raise();
    failure.dismiss();
  }

  /** Hides the agent's page at once, because the harness may take seconds to stop. */
  const showLeaving = () => windowContent.put('sign-in', splashPage(core, 'leaving'));

  function leave(): void {
    showLeaving();
    raiseWall();
  }

  const signInGate = createSignInGate({
    session,
    wall,
    window: {
      showLogin: (model) => windowContent.put('sign-in', pageWithState(core, 'login', model)),
      showSplash() {
        // A launch that started during the sign-in may still have a page to show.
        windowContent.put('entry', splashPage(core, 'starting'));
        windowContent.clear('sign-in');
      },
      release() {
        const snapshot = harness.snapshot();
        // The previous user may have dismissed the failure page.
        if (snapshot.phase === 'failed' && !failure.visible) {
          failure.show(classifyRuntimeFailure(snapshot));
        }
        windowContent.clear('entry');
      },
      summon: () => window.raise('user'),
    },
    harness,
    failure,
    checkWorkspace: (accessToken) =>
      checkWorkspace({
        appOrigin: environment.auth.appOrigin,
        accessToken,
        request: platform.request,
      }),
    gateway,
    locale,
    quitting,
    onAdmitted: sessionListeners.signedIn,
    offerWebImport: () => webImport.maybeImportWebHome(),
    quit: () => platform.application.quit(),
    needsRestartForKeychain: platform.needsRestartForKeychain,
    restartApp: () => void restartApp(core),
    reportError,
    log,
  });
  const signOut = createSignOut({
    session,
    wall,
    locale,
    quitting,
    harnessHome: ravkHomePath(core),
    launchRoot: launchRootPath(core),
    log,
    showMessage: (message) => platform.dialogs.showMessage(message, window.current),
    showUnexpectedError: reportError,
    showLeaving,
    servicesReady: core.servicesReady.promise,
    raiseSignInWall: leave,
    stopHarnessBehindTheWall: harness.stop,
    sessionListeners,
    erasePageStorage: async () => {
      core.desktopStorageManager.erase();
      await platform.partition(APP_PARTITION).erase();
    },
    eraseLogs: () => settleAll([core.logFile.erase(), deleteCrashReports(userData)]),
    openSignInGate: signInGate.openSignInGate,
    onFinished: revalidate,
  });

  function revalidate(): void {
    void guard?.revalidate();
  }

  window.onOpened((opened) => {
    opened.onFocus(revalidate);
    opened.onClosed(() => signInGate.resolveLoginAction({ type: 'closed' }));
  });

  registerAccountRequests({
    requests,
    push: window.push,
    session,
    signInGate,
    signOut,
    gatewayStatus: createGatewayStatusService({ gateway, restartHarness: harness.restart, log }),
    creditUsage: createCreditUsageReader({
      session,
      gatewayBaseUrl: () => gatewayBaseUrl(process.env.ZAVRO_GATEWAY_URL, environment.gatewayUrl),
      request: platform.request,
      log,
    }),
    clipboard: platform.clipboard,
    locale,
    appVersion: platform.application.version,
    log,
  });
  const { gatewayBrokerConnection } = gateway;
  harness.addServices(() => ({ gatewayBroker: gateway.server, gatewayBrokerConnection }));
  quitSteps.synchronous.push(creditUsageSignal.dispose);
  quitSteps.parallel.push(gateway.stop, async () => {
    await signOut.finishForQuit();
    await background.settled(LAST_REQUESTS_TIMEOUT_MS);
  });

  return Object.freeze<Account>({
    session,
    signInGate,
    restore() {
      if (session.restore().status !== 'signed-in') wall.raise();
      endBootWatch = watchSessionDuringBoot({ session, raiseWall, log: sessionLog });
    },
    secrets() {
      const { accessToken, refreshToken } = store.read() ?? {};
      return [accessToken, refreshToken].filter((token) => token !== undefined);
    },
    addSessionListener: sessionListeners.add,
    signOutAndReturnToGate: () => signOut.signOutAndReturnToGate(),
    async start() {
      resumeErasing(ravkHomePath(core)).catch((error: unknown) =>
        log(`[desktop] what was to be erased is still there: ${describeError(error)}`),
      );
      await gateway.refreshCatalog();
    },
    guardSession() {
      endBootWatch();
      guard = startSessionGuard({
        session,
        isAdmitted: () => wall.admitted && !quitting() && !signOut.running,
        steps: {
          raiseWall: leave,
          stopHarness: harness.stop,
          returnToGate: (reason) =>
            signInGate.openSignInGate({
              afterSignOut: true,
              notice: signedOutNotice(reason, locale()),
            }),
        },
        log: sessionLog,
      });
      quitSteps.synchronous.unshift(guard.stop);
    },
  });
}
