import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { HarnessSnapshot } from '../harness/index.ts';
import type { ModelGateway } from './gateway/model-gateway.ts';
import type { SessionManager } from './session.ts';
import { type LoginAction, runSignInGate, type SignInPageState } from './sign-in-loop.ts';
import {
  buildLoginViewModel,
  type LoginViewModel,
  loginNotice,
  signedOutNotice,
} from './sign-in-page.ts';
import type { SignInWall } from './sign-in-wall.ts';
import type { WorkspaceCheck } from './workspace-check.ts';

/** Shows the sign-in page in the main window, and opens the app after the sign-in. */
export interface SignInGate {
  /**
   * Resolves when the user has signed in, or when the app quits. Does not wait for the harness. If
   * the gate is already open, resolves with it.
   */
  openSignInGate(options?: OpenSignInGateOptions): Promise<void>;
  resolveLoginAction(action: LoginAction): void;
}

export interface OpenSignInGateOptions {
  /** True to start no harness behind the page. */
  readonly afterSignOut?: boolean;
  /** Text on the sign-in page. Default: depends on the session's state. */
  readonly notice?: string | undefined;
}

export interface SignInGateOptions {
  readonly session: SessionManager;
  readonly wall: SignInWall;
  readonly checkWorkspace: (accessToken: string) => Promise<WorkspaceCheck>;
  readonly locale: () => Language;
  readonly quitting: () => boolean;
  /**
   * Asks users who have used the harness without the app about an import. Resolves when they have
   * decided.
   */
  readonly offerWebImport: () => Promise<unknown>;
  /** Called after sign-in, before the user sees the app. */
  readonly onAdmitted: () => void;
  /** Quits the app, and ends a harness that was started behind the sign-in page. */
  readonly quit: () => void;
  /** Returns true if the user has unlocked the keychain after the browser's start. */
  readonly needsRestartForKeychain: () => boolean;
  /** Ends the app and starts it again. */
  readonly restartApp: () => void;
  readonly reportError: (error: unknown) => void;
  readonly log: Log;

  readonly window: SignInWindow;
  readonly harness: {
    prewarm(): Promise<void>;
    takePrewarm(): Promise<void> | undefined;
    restart(): Promise<void>;
    stop(): Promise<void>;
    snapshot(): HarnessSnapshot;
  };
  /** While the startup failure page is visible, it keeps the window. */
  readonly failure: { readonly visible: boolean };
  readonly gateway: Pick<ModelGateway, 'refreshCatalog' | 'harnessNeedsRespawn'>;
}

/** Main window operations that the sign-in needs. */
export interface SignInWindow {
  showLogin(model: LoginViewModel): void;
  /** Call after sign-in, while it is not decided what the user sees next. */
  showSplash(): void;
  /** Call when the sign-in no longer needs the window. */
  release(): void;
  /** Brings the window to the front after a sign-in in the browser. */
  summon(): void;
}

export function createSignInGate(options: SignInGateOptions): SignInGate {
  const { session, wall, window, harness, failure, gateway } = options;
  const { locale, quitting, log } = options;
  let view: SignInPageState | undefined;
  let resolveAction: ((action: LoginAction) => void) | undefined;
  let windowClosed = false;
  let openCount = 0;
  let opened: Promise<void> | undefined;

  async function open({ afterSignOut, notice }: OpenSignInGateOptions): Promise<void> {
    openCount += 1;
    const opening = openCount;
    windowClosed = false;
    try {
      // Ask before the harness starts behind the page. It creates files that make its home look
      // used.
      if (!afterSignOut) await options.offerWebImport();
      if (quitting()) return;
      const { kind } = await runSignInGate({
        ...options,
        showGate: showLogin,
        prewarmHarness() {
          if (!afterSignOut) harness.prewarm().catch(options.reportError);
        },
        summonWindow: window.summon,
        notice: notice ?? noticeOfState(),
        log: (line) => log(`[desktop] sign-in gate: ${line}`),
      });
      if (kind === 'quit') {
        if (!quitting()) options.quit();
        return;
      }
      if (kind === 'restored' || options.needsRestartForKeychain()) {
        // Restart, because the browser process has also started without the keychain. It would
        // treat the cookies of all websites as damaged and delete them, and save new ones with a
        // key that everybody knows.
        window.showSplash();
        options.restartApp();
        return;
      }
    } finally {
      view = undefined;
      resolveAction = undefined;
      opened = undefined;
    }
    window.showSplash();
    wall.admit();
    options.onAdmitted();
    // While the harness starts, the session may end and the gate may open again.
    const isStillInside = () => wall.admitted && opening === openCount && !quitting();
    enterApp(isStillInside)
      .catch(options.reportError)
      .finally(() => {
        if (isStillInside()) window.release();
      });
  }

  function noticeOfState(): string | undefined {
    if (session.isUnreadable()) return loginNotice('session-unreadable', locale());
    const state = session.getState();
    return state.status === 'signed-out' ? signedOutNotice(state.reason, locale()) : undefined;
  }

  async function enterApp(isStillInside: () => boolean): Promise<void> {
    const failureShown = failure.visible;
    const prewarmed = harness.takePrewarm()?.catch(() => {});
    await gateway.refreshCatalog();
    // A harness gets its models at its start. One that has started before there were any is not
    // worth waiting for.
    if (!isStartingWithoutModels()) await prewarmed;
    if (!isStillInside()) return;

    const { phase } = harness.snapshot();
    const outdated = gateway.harnessNeedsRespawn();
    if (failureShown && !(outdated && (phase === 'starting' || phase === 'ready'))) {
      log('[desktop] signed in while the startup failure page was up; it keeps the window');
    } else if (outdated || (phase !== 'ready' && phase !== 'failed')) {
      // Otherwise, `restart` would join the current launch.
      if (isStartingWithoutModels()) await harness.stop();
      await harness.restart();
      // `restart` may have joined an earlier launch.
      if (isStillInside() && gateway.harnessNeedsRespawn()) await harness.restart();
    }
  }

  function isStartingWithoutModels(): boolean {
    return harness.snapshot().phase === 'starting' && gateway.harnessNeedsRespawn();
  }

  async function showLogin(next: SignInPageState): Promise<LoginAction> {
    view = next;
    if (windowClosed) return { type: 'closed' };
    // Accept clicks before the page is drawn, because the user may click before it has finished
    // loading.
    const { promise, resolve } = Promise.withResolvers<LoginAction>();
    resolveAction = resolve;
    if (failure.visible) {
      log('[desktop] sign-in gate render held: the startup failure page has the window');
    }
    const { stage, notice } = next;
    window.showLogin(buildLoginViewModel({ locale: locale(), stage, notice }));
    return promise;
  }

  return Object.freeze<SignInGate>({
    async openSignInGate(openOptions = {}) {
      if (quitting()) return;
      opened ??= open(openOptions);
      await opened;
    },
    resolveLoginAction(action) {
      if (action.type === 'closed') {
        // `showLogin` checks this later, in case the gate is waiting for the auth server now.
        windowClosed = true;
        void session.cancelLogin();
      } else if (!isOffered(view, action)) return;
      const resolve = resolveAction;
      resolveAction = undefined;
      resolve?.(action);
    },
  });
}

/** Returns false for a late click on the previous page. */
function isOffered(view: SignInPageState | undefined, { type }: LoginAction): boolean {
  const isRunning = view?.stage === 'waiting' || view?.stage === 'unopened';
  return view !== undefined && (type === 'cancel') === isRunning;
}
