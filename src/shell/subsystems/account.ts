import {
  type Companion,
  checkWorkspace,
  createAuthStore,
  createCompanions,
  createCreditUsageChangeSignal,
  createCreditUsageReader,
  createGatewayStatusService,
  createModelGateway,
  createOrvaneAuthClient,
  createSessionManager,
  createSignInGate,
  createSignOut,
  creditUsageChanged,
  finishErasing,
  gatewayBaseUrl,
  registerAccountRequests,
  type SessionGuard,
  type SessionManager,
  type SignInGate,
  signedOutNotice,
  startSessionGuard,
  watchSessionDuringBoot,
} from '../../account/index.ts';
import { createBackgroundWork } from '../../common/background-work.ts';
import { describeError } from '../../common/errors.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { APP_PARTITION } from '../../platform/index.ts';
import { showUnexpectedError } from '../errors.ts';
import type { Ground } from '../ground.ts';
import type { Harness } from '../harness/harness.ts';
import { launchRootPath, ravkHomePath } from '../paths.ts';
import { startAgain } from '../process/quit.ts';
import { classifyRuntimeFailure } from '../startup-failure/failure-model.ts';
import type { StartupFailure } from '../startup-failure/startup-failure.ts';
import type { WebImport } from '../web-import/web-import.ts';
import type { MainWindow } from '../window/main-window.ts';
import { modelPage, splashPage } from '../window/stage.ts';

/** Who is signed in, and the ways in and out. */
export interface Account {
  readonly session: SessionManager;
  readonly signInGate: SignInGate;
  /** The session of the last run; raises the wall when there is none. */
  restore(): void;
  /** The tokens of the stored sign-in. */
  secrets(): readonly string[];
  accompany(companion: Companion): void;
  /** For a person who asks for it. Asks first, and shows what fails. */
  signOutAndReturnToGate(): Promise<void>;
  /** What the account does while the app runs. Settles when the agent's models are known. */
  start(): Promise<void>;
  /**
   * From now on the end of a session leads back to the sign-in page. Comes right before the first look
   * at who is signed in: until then, whoever loses their session has only the wall raised.
   */
  guardSession(): void;
}

/** How long a quit waits for the auth server. */
const LAST_ANSWER_MS = 3000;

export function createAccount(
  ground: Ground,
  harness: Harness,
  window: MainWindow,
  requests: PageRequestRegistry,
  { webImport, failure }: { readonly webImport: WebImport; readonly failure: StartupFailure },
): Account {
  const { platform, environment, userData, log, locale, wall, stage, quitSteps, quitting } = ground;
  const reportError = (error: unknown) => showUnexpectedError(ground, error);
  const accountLog = (line: string) => log(`[auth] ${line}`);
  const sessionLog = (line: string) => log(`[desktop] session: ${line}`);
  const companions = createCompanions(log);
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

  /** The agent's page goes at once. Its process may take seconds to follow. */
  function leave(): void {
    stage.put('sign-in', splashPage(ground, 'leaving'));
    raiseWall();
  }

  const signInGate = createSignInGate({
    session,
    wall,
    window: {
      showLogin: (model) => stage.put('sign-in', modelPage(ground, 'login', model)),
      showSplash() {
        // The launch that began behind the sign-in page may have more to say.
        stage.put('entry', splashPage(ground, 'starting'));
        stage.clear('sign-in');
      },
      release() {
        const snapshot = harness.snapshot();
        // The one before them has dismissed the page.
        if (snapshot.phase === 'failed' && !failure.visible) {
          failure.show(classifyRuntimeFailure(snapshot));
        }
        stage.clear('entry');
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
    onAdmitted: companions.enter,
    offerWebImport: () => webImport.maybeImportWebHome(),
    quit: () => platform.application.quit(),
    startAgain: () => void startAgain(ground),
    reportError,
    log,
  });
  const signOut = createSignOut({
    session,
    wall,
    locale,
    quitting,
    harnessHome: ravkHomePath(ground),
    launchRoot: launchRootPath(ground),
    log,
    showMessage: (message) => platform.dialogs.showMessage(message, window.current),
    showUnexpectedError: reportError,
    raiseSignInWall: leave,
    stopHarnessBehindTheWall: harness.stop,
    companions,
    erasePageStorage: async () => {
      ground.desktopStorageManager.erase();
      await platform.partition(APP_PARTITION).erase();
    },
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
  harness.provide(() => ({ gatewayBroker: gateway.server, gatewayBrokerConnection }));
  quitSteps.atOnce.push(creditUsageSignal.dispose);
  quitSteps.together.push(gateway.stop, async () => {
    await signOut.finishLeaving();
    await background.settled(LAST_ANSWER_MS);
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
    accompany: companions.join,
    signOutAndReturnToGate: () => signOut.signOutAndReturnToGate(),
    async start() {
      finishErasing(ravkHomePath(ground)).catch((error: unknown) =>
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
      quitSteps.atOnce.unshift(guard.stop);
    },
  });
}
