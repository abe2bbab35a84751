import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { HarnessSnapshot } from '../harness/snapshot.ts';
import type { SessionManager } from './session.ts';
import { type GateView, type LoginAction, runSignInGate } from './sign-in-loop.ts';
import { buildLoginViewModel, type LoginViewModel, signedOutNotice } from './sign-in-page.ts';
import type { SignInWall } from './sign-in-wall.ts';
import type { WorkspaceCheck } from './workspace-check.ts';

/** What the main window shows while nobody is signed in, and the way from there into the app. */
export interface SignInGate {
  /** The sign-in page waits for a person. */
  readonly waiting: boolean;
  /** Settles when the harness is shown or launched, or when the app quits. */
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
  /** Ends a pre-warmed harness too. */
  readonly quit: () => void;
  readonly log: Log;

  /**
   * Draws the page and raises the window without taking the focus. Settles quietly when a newer
   * page or the end of the window overtook it; rejects when the page could not be loaded.
   */
  readonly drawLoginPage: (model: LoginViewModel) => Promise<unknown>;
  /** Brings the window forward for a person who just signed in in the browser. */
  readonly summonWindow: () => void;
  readonly showSplash: () => Promise<void>;
  readonly startupFailurePageVisible: () => boolean;

  /** Starts and remembers a launch behind the wall; shows its failure itself. */
  readonly prewarmHarness: () => void;
  /** Gives the remembered launch, which is then forgotten. */
  readonly takePrewarm: () => Promise<void> | undefined;
  /** Asks for the models of whoever signed in; true when the list changed. */
  readonly syncGatewayCatalogAfterSignIn: () => Promise<boolean>;
  readonly launchHarness: () => Promise<void>;
  readonly harnessSnapshot: () => HarnessSnapshot;
  readonly openHarness: (url: string) => Promise<void>;
  readonly showRuntimeFailure: (snapshot: HarnessSnapshot) => Promise<void>;
}

export function createSignInGate(options: SignInGateOptions): SignInGate {
  const { session, wall, locale, quitting, log } = options;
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
      const { kind } = await runSignInGate({
        ...options,
        showGate: showLogin,
        prewarmHarness: afterSignOut ? () => {} : options.prewarmHarness,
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
    // The session may end, and the gate open again, while the harness is still on its way.
    await enterApp(() => wall.admitted && opening === openings && !quitting());
  }

  function noticeOfState(): string | undefined {
    const state = session.getState();
    return state.status === 'signed-out' ? signedOutNotice(state.reason, locale()) : undefined;
  }

  async function enterApp(stillInside: () => boolean): Promise<void> {
    if (options.startupFailurePageVisible()) {
      await options.syncGatewayCatalogAfterSignIn();
      log('[desktop] signed in while the startup failure page was up; it keeps the window');
      return;
    }
    await options.showSplash();
    const prewarm = options.takePrewarm();
    // Asked meanwhile, so that a harness without models gives way before its page is seen.
    const [modelsChanged] = await Promise.all([
      options.syncGatewayCatalogAfterSignIn(),
      prewarm?.catch(() => {}),
    ]);
    if (!stillInside()) return;

    const snapshot = options.harnessSnapshot();
    // A harness gets its models at its start, and the pre-warmed one started without any.
    if (prewarm && modelsChanged) await options.launchHarness();
    else if (snapshot.phase === 'ready' && snapshot.url) await options.openHarness(snapshot.url);
    else if (snapshot.phase === 'failed') await options.showRuntimeFailure(snapshot);
    else await options.launchHarness();
  }

  async function showLogin(next: GateView): Promise<LoginAction> {
    view = next;
    if (windowClosed) return { type: 'closed' };
    // Before the drawing: a person may be quicker than the end of the page's load.
    const { promise, resolve } = Promise.withResolvers<LoginAction>();
    answer = resolve;
    if (options.startupFailurePageVisible()) {
      log('[desktop] sign-in gate render held: the startup failure page has the window');
    } else {
      await draw(next);
    }
    return promise;
  }

  async function draw({ stage, notice }: GateView): Promise<void> {
    await options.drawLoginPage(buildLoginViewModel({ locale: locale(), stage, notice }));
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
