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

/** What the main window shows while nobody is signed in, and the way from there into the app. */
export interface SignInGate {
  /**
   * Settles when somebody is let in, or when the app quits. The harness may take its time after that,
   * and their session can end meanwhile like any other. Joins a gate that is open.
   */
  openSignInGate(options?: OpenSignInGateOptions): Promise<void>;
  resolveLoginAction(action: LoginAction): void;
}

export interface OpenSignInGateOptions {
  /** Starts no harness behind the page. */
  readonly afterSignOut?: boolean;
  /** Absent: what the session's state has to say. */
  readonly notice?: string | undefined;
}

export interface SignInGateOptions {
  readonly session: SessionManager;
  readonly wall: SignInWall;
  readonly checkWorkspace: (accessToken: string) => Promise<WorkspaceCheck>;
  readonly locale: () => Language;
  readonly quitting: () => boolean;
  /** Asks a person who has used the harness without the app, and settles when that is decided. */
  readonly offerWebImport: () => Promise<unknown>;
  /** Called when somebody is let in, before they see the app. */
  readonly onAdmitted: () => void;
  /** Ends a pre-warmed harness too. */
  readonly quit: () => void;
  /** Ends the app, and starts it again. */
  readonly restartApp: () => void;
  readonly reportError: (error: unknown) => void;
  readonly log: Log;

  readonly window: SignInWindow;
  readonly harness: {
    prewarm(): Promise<void>;
    takePrewarm(): Promise<void> | undefined;
    restart(): Promise<void>;
    snapshot(): HarnessSnapshot;
  };
  /** While it is up, it keeps the window. */
  readonly failure: { readonly visible: boolean };
  readonly gateway: Pick<ModelGateway, 'refreshCatalog' | 'harnessNeedsRespawn'>;
}

/** What the main window has to do with the sign-in. */
export interface SignInWindow {
  showLogin(model: LoginViewModel): void;
  /** The person is in, and what they get to see is not decided yet. */
  showSplash(): void;
  /** The sign-in has nothing to show any more: the agent has the window, or whatever else belongs there. */
  release(): void;
  /** For a person who just signed in in the browser. */
  summon(): void;
}

export function createSignInGate(options: SignInGateOptions): SignInGate {
  const { session, wall, window, harness, failure, gateway } = options;
  const { locale, quitting, log } = options;
  let view: SignInPageState | undefined;
  let answer: ((action: LoginAction) => void) | undefined;
  let windowClosed = false;
  let openings = 0;
  let opened: Promise<void> | undefined;

  async function open({ afterSignOut, notice }: OpenSignInGateOptions): Promise<void> {
    openings += 1;
    const opening = openings;
    windowClosed = false;
    try {
      // Before the harness behind the page, whose files make its home look used.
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
      if (kind === 'restored') {
        // The browser under the app has begun without the key store, too. It would take the cookies of all
        // websites for damaged, and delete them.
        window.showSplash();
        options.restartApp();
        return;
      }
    } finally {
      view = undefined;
      answer = undefined;
      opened = undefined;
    }
    window.showSplash();
    wall.admit();
    options.onAdmitted();
    // The session may end, and the gate open again, while the harness is still on its way.
    const stillInside = () => wall.admitted && opening === openings && !quitting();
    enterApp(stillInside)
      .catch(options.reportError)
      .finally(() => {
        if (stillInside()) window.release();
      });
  }

  function noticeOfState(): string | undefined {
    if (session.isUnreadable()) return loginNotice('session-unreadable', locale());
    const state = session.getState();
    return state.status === 'signed-out' ? signedOutNotice(state.reason, locale()) : undefined;
  }

  async function enterApp(stillInside: () => boolean): Promise<void> {
    const failureShown = failure.visible;
    // Asked meanwhile, so that a harness without models gives way before its page is seen.
    await Promise.all([gateway.refreshCatalog(), harness.takePrewarm()?.catch(() => {})]);
    if (!stillInside()) return;

    // A harness gets its models at its start, and may have started before there were any.
    const { phase } = harness.snapshot();
    const outdated = gateway.harnessNeedsRespawn();
    if (failureShown && !(outdated && (phase === 'starting' || phase === 'ready'))) {
      log('[desktop] signed in while the startup failure page was up; it keeps the window');
    } else if (outdated || (phase !== 'ready' && phase !== 'failed')) {
      await harness.restart();
      // That may have joined a launch from before.
      if (stillInside() && gateway.harnessNeedsRespawn()) await harness.restart();
    }
  }

  async function showLogin(next: SignInPageState): Promise<LoginAction> {
    view = next;
    if (windowClosed) return { type: 'closed' };
    // Before the drawing: a person may be quicker than the end of the page's load.
    const { promise, resolve } = Promise.withResolvers<LoginAction>();
    answer = resolve;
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
        // Remembered: the gate may be asking the auth server for a sign-in, and wait for no action.
        windowClosed = true;
        void session.cancelLogin();
      } else if (!offers(view, action)) return;
      const resolve = answer;
      answer = undefined;
      resolve?.(action);
    },
  });
}

/** A late click on the page before this one means nothing on this one. */
function offers(view: SignInPageState | undefined, { type }: LoginAction): boolean {
  const runs = view?.stage === 'waiting' || view?.stage === 'unopened';
  return view !== undefined && (type === 'cancel') === runs;
}
