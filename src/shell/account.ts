import {
  checkWorkspace,
  createAuthStore,
  createCreditUsageChangeSignal,
  createCreditUsageReader,
  createGatewayStatusService,
  createModelGateway,
  createOrvaneAuthClient,
  createSessionManager,
  createSignInGate,
  createSignInWall,
  createSignOut,
  creditUsageChanged,
  finishErasing,
  gatewayBaseUrl,
  registerAccountRequests,
  type SessionGuard,
  type SessionManager,
  type SignInGate,
  type SignInWall,
  signedOutNotice,
  startSessionGuard,
  watchSessionDuringBoot,
} from '../account/index.ts';
import { createBackgroundWork } from '../common/background-work.ts';
import { describeError } from '../common/errors.ts';
import { APP_PARTITION } from '../platform/index.ts';
import type { Basics } from './basics.ts';
import type { AppContext } from './context.ts';
import { showUnexpectedError } from './errors.ts';
import { harnessLocale, ravkHomePath } from './preferences.ts';

/** What belongs to the person who is signed in, and follows them in and out. */
export interface Companion {
  /** Somebody was let in by the sign-in page. Not waited for. */
  enter?(): Promise<void>;
  /** Somebody signs out, and can still be recognised by the servers. */
  leave?(): Promise<void>;
  /** They have signed out. */
  forget?(): Promise<void>;
}

/** Who is signed in, and the ways in and out. */
export interface Account {
  readonly wall: SignInWall;
  readonly session: SessionManager;
  readonly signInGate: SignInGate;
  /** The session of the last run; raises the wall when there is none. */
  restore(): void;
  /** The tokens of the stored sign-in. */
  secrets(): readonly string[];
  /** From now on the agent is shown to nobody. */
  raiseWall(): void;
  /** Asks again whether somebody is signed in. */
  revalidate(): void;
  accompany(companion: Companion): void;
  /** For a person who asks for it. Asks first, and shows what fails. */
  signOutAndReturnToGate(): Promise<void>;
  /** What the account does while the app runs. Settles when its servers listen. */
  start(basics: Basics): Promise<void>;
}

/** How long a quit waits for the auth server. */
const LAST_ANSWER_MS = 3000;

export function createAccount(app: AppContext): Account {
  const { platform, environment, log, harness, window } = app;
  const locale = () => harnessLocale(app);
  const quitting = () => app.quitting;
  const reportError = (error: unknown) => showUnexpectedError(app, error);
  const accountLog = (line: string) => log(`[auth] ${line}`);
  const sessionLog = (line: string) => log(`[desktop] session: ${line}`);
  const companions: Companion[] = [];
  const background = createBackgroundWork();
  let guard: SessionGuard | undefined;
  let endBootWatch = () => {};

  const wall = createSignInWall({ log: (line) => log(`[desktop] ${line}`) });
  const store = createAuthStore(platform.application.path('userData'), {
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
    app.startupFailurePage.dismiss();
  }

  /** The agent's page goes at once. Its process may take seconds to follow. */
  function leave(): void {
    raiseWall();
    window.showSplash('leaving').catch(reportError);
  }

  const signInGate = createSignInGate({
    session,
    wall,
    window,
    harness,
    startupFailurePage: app.startupFailurePage,
    checkWorkspace: (accessToken) =>
      checkWorkspace({
        appOrigin: environment.auth.appOrigin,
        accessToken,
        request: platform.request,
      }),
    gateway,
    locale,
    quitting,
    onAdmitted() {
      for (const { enter } of companions) enter?.().catch(reportError);
    },
    offerWebImport: () => app.webImport.maybeImportWebHome(),
    quit: () => platform.application.quit(),
    reportError,
    log,
  });
  const signOut = createSignOut({
    session,
    wall,
    locale,
    quitting,
    harnessHome: ravkHomePath(app),
    log,
    showMessage: (message) => platform.dialogs.showMessage(message, window.current),
    showUnexpectedError: reportError,
    raiseSignInWall: leave,
    stopHarnessBehindTheWall: harness.stop,
    clearConnectors: async () => {
      await Promise.all(companions.map(({ leave }) => leave?.()));
    },
    forgetBrowserData: async () => {
      await Promise.all(companions.map(({ forget }) => forget?.()));
    },
    erasePageStorage: async () => {
      app.desktopStorageManager.erase();
      await platform.partition(APP_PARTITION).erase();
    },
    openSignInGate: signInGate.openSignInGate,
    onFinished: revalidate,
  });

  function revalidate(): void {
    void guard?.revalidate();
  }

  async function start({ requests, push, log }: Basics): Promise<void> {
    finishErasing(ravkHomePath(app)).catch((error: unknown) =>
      log(`[desktop] what was to be erased is still there: ${describeError(error)}`),
    );
    registerAccountRequests({
      requests,
      push,
      session,
      signInGate,
      signOut,
      gatewayStatus: createGatewayStatusService({ gateway, restartHarness: harness.restart, log }),
      creditUsage: createCreditUsageReader({
        gatewayBaseUrl: () => gatewayBaseUrl(process.env.ZAVRO_GATEWAY_URL, environment.gatewayUrl),
        getAccessToken: session.getAccessToken,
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
    app.quitSteps.together.push(gateway.stop, async () => {
      await signOut.finishLeaving();
      await background.settled(LAST_ANSWER_MS);
    });
    app.quitSteps.atOnce.push(creditUsageSignal.dispose);
    await gateway.refreshCatalog();

    endBootWatch();
    guard = startSessionGuard({
      session,
      isAdmitted: () => wall.admitted && !app.quitting && !signOut.running,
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
    app.quitSteps.atOnce.unshift(guard.stop);
  }

  return Object.freeze<Account>({
    wall,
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
    raiseWall,
    revalidate,
    accompany: (companion) => void companions.push(companion),
    signOutAndReturnToGate: () => signOut.signOutAndReturnToGate(),
    start,
  });
}
