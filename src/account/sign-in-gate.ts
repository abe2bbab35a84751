import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { HarnessLaunch } from '../shell/harness-launch.ts';
import type { MainWindow } from '../shell/main-window.ts';
import type { ModelGateway } from './gateway/model-gateway.ts';
import type { SessionManager } from './session.ts';
import { type GateView, type LoginAction, runSignInGate } from './sign-in-loop.ts';
import { buildLoginViewModel, loginNotice, signedOutNotice } from './sign-in-page.ts';
import type { SignInWall } from './sign-in-wall.ts';
import type { WorkspaceCheck } from './workspace-check.ts';

/** What the main window shows while nobody is signed in, and the way from there into the app. */
export interface SignInGate {
  /** The sign-in page waits for a person. */
  readonly waiting: boolean;
  /**
   * Settles when somebody is let in, or when the app quits. The harness may take its time after that,
   * and their session can end meanwhile like any other.
   */
  openSignInGate(options?: OpenSignInGateOptions): Promise<void>;
  /** Draws the sign-in page once more, after another page had the window. */
  redrawSignInGate(): Promise<void>;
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
  readonly reportError: (error: unknown) => void;
  readonly log: Log;

  readonly window: Pick<MainWindow, 'drawLoginPage' | 'raise' | 'showSplash' | 'showCurrent'>;
  readonly harness: Pick<HarnessLaunch, 'prewarm' | 'takePrewarm' | 'restart' | 'snapshot'>;
  /** While it is up, it keeps the window. */
  readonly startupFailurePage: { readonly visible: boolean };
  readonly gateway: Pick<ModelGateway, 'refreshCatalog' | 'harnessNeedsRespawn'>;
}

export function createSignInGate(options: SignInGateOptions): SignInGate {
  const { session, wall, window, harness, startupFailurePage, gateway } = options;
  const { locale, quitting, log } = options;
  let view: GateView | undefined;
  let answer: ((action: LoginAction) => void) | undefined;
  let windowClosed = false;
  let openings = 0;

  async function openSignInGate({ afterSignOut, notice }: OpenSignInGateOptions = {}) {
    if (quitting()) return;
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
        // For a person who just signed in in the browser.
        summonWindow: () => window.raise('user'),
        notice: notice ?? noticeOfState(),
        log: (line) => log(`[desktop] sign-in gate: ${line}`),
      });
      if (kind === 'quit') {
        if (!quitting()) options.quit();
        return;
      }
    } finally {
      view = undefined;
      answer = undefined;
    }
    wall.admit();
    options.onAdmitted();
    // The session may end, and the gate open again, while the harness is still on its way.
    const stillInside = () => wall.admitted && opening === openings && !quitting();
    enterApp(stillInside).catch(options.reportError);
  }

  function noticeOfState(): string | undefined {
    if (session.isUnreadable()) return loginNotice('session-unreadable', locale());
    const state = session.getState();
    return state.status === 'signed-out' ? signedOutNotice(state.reason, locale()) : undefined;
  }

  async function enterApp(stillInside: () => boolean): Promise<void> {
    const failureShown = startupFailurePage.visible;
    if (!failureShown) await window.showSplash();
    // Asked meanwhile, so that a harness without models gives way before its page is seen.
    await Promise.all([gateway.refreshCatalog(), harness.takePrewarm()?.catch(() => {})]);
    if (!stillInside()) return;

    // A harness gets its models at its start, and may have started before there were any.
    const { phase } = harness.snapshot();
    const outdated = gateway.harnessNeedsRespawn();
    if (failureShown && !(outdated && (phase === 'starting' || phase === 'ready'))) {
      log('[desktop] signed in while the startup failure page was up; it keeps the window');
    } else if (!outdated && (phase === 'ready' || phase === 'failed')) {
      await window.showCurrent('automatic');
    } else {
      await harness.restart();
      // That may have joined a launch from before.
      if (stillInside() && gateway.harnessNeedsRespawn()) await harness.restart();
    }
  }

  async function showLogin(next: GateView): Promise<LoginAction> {
    view = next;
    if (windowClosed) return { type: 'closed' };
    // Before the drawing: a person may be quicker than the end of the page's load.
    const { promise, resolve } = Promise.withResolvers<LoginAction>();
    answer = resolve;
    if (startupFailurePage.visible) {
      log('[desktop] sign-in gate render held: the startup failure page has the window');
    } else {
      await draw(next);
    }
    return promise;
  }

  async function draw({ stage, notice }: GateView): Promise<void> {
    await window.drawLoginPage(buildLoginViewModel({ locale: locale(), stage, notice }));
  }

  return Object.freeze<SignInGate>({
    get waiting() {
      return answer !== undefined;
    },
    openSignInGate,
    async redrawSignInGate() {
      if (view) await draw(view);
    },
    resolveLoginAction(action) {
      // Remembered: the window may be closed while the gate asks a server and waits for no action.
      if (action.type === 'closed') windowClosed = true;
      else if (!offers(view, action)) return;
      const resolve = answer;
      answer = undefined;
      resolve?.(action);
    },
  });
}

/** A late click on the page before this one means nothing on this one. */
function offers(view: GateView | undefined, { type }: LoginAction): boolean {
  return view !== undefined && (type === 'cancel') === (view.stage === 'waiting');
}
