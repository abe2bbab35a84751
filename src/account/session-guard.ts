import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { Unsubscribe } from '../common/signal.ts';
import type { SessionManager, SignedOutReason } from './session.ts';

/** Returns to the sign-in page if the session ends while the app is open. */
export interface SessionGuard {
  /** Resolves after the first check, which begins at the start. */
  readonly verified: Promise<void>;
  /**
   * Checks that the user is still signed in. Call when a window gets the focus, and after each
   * sign-out. If the session has ended, resolves after the return to the sign-in page. Never
   * rejects.
   */
  revalidate(): Promise<void>;
  stop(): void;
}

export interface SessionGuardOptions {
  readonly session: SessionManager;
  /** Returns true if the user has entered the app, and is neither signing out nor quitting. */
  readonly isAdmitted: () => boolean;
  readonly steps: {
    readonly raiseWall: () => void;
    readonly stopHarness: () => Promise<void>;
    readonly returnToGate: (reason: SignedOutReason) => Promise<void>;
  };
  readonly log: Log;
}

export function startSessionGuard(options: SessionGuardOptions): SessionGuard {
  const { session, isAdmitted, steps, log } = options;
  let stopped = false;
  let ending: Promise<void> | undefined;

  /** Returns why the session has ended while the app is open. Undefined if it has not. */
  function endReason(): SignedOutReason | undefined {
    const state = session.getState();
    return !stopped && isAdmitted() && state.status === 'signed-out' ? state.reason : undefined;
  }

  function handleEnd(): void {
    const reason = endReason();
    if (reason && !ending) ending = leaveApp(reason);
  }

  /**
   * Returns to the sign-in page and waits for the next sign-in. Does so again if the new session
   * has ended in the meantime.
   */
  async function leaveApp(first: SignedOutReason): Promise<void> {
    for (let reason: SignedOutReason | undefined = first; reason; reason = endReason()) {
      log(`the session ended while the app was open (${reason}); returning to the sign-in gate`);
      steps.raiseWall();
      await attempt('stopping Harness', steps.stopHarness());
      await attempt('returning to the sign-in gate', steps.returnToGate(reason));
    }
    ending = undefined;
  }

  async function attempt(what: string, step: Promise<void>): Promise<void> {
    try {
      await step;
    } catch (error) {
      log(`${what} failed: ${describeError(error)}`);
    }
  }

  async function revalidate(): Promise<void> {
    handleEnd();
    if (!stopped && isAdmitted() && session.getState().status === 'signed-in') {
      await session.getAccessToken();
    }
    await ending;
  }

  const unsubscribe = session.subscribe((state) => {
    // `SignOut` handles a sign-out by the user.
    if (state.status === 'signed-out' && state.reason !== 'signed-out') handleEnd();
  });

  return Object.freeze<SessionGuard>({
    verified: revalidate(),
    revalidate,
    stop() {
      stopped = true;
      unsubscribe();
    },
  });
}

/** Raises the sign-in wall if the session ends during startup, before there is a `SessionGuard`. */
export function watchSessionDuringBoot(options: {
  readonly session: SessionManager;
  readonly raiseWall: () => void;
  readonly log: Log;
}): Unsubscribe {
  return options.session.subscribe((state) => {
    if (state.status !== 'signed-out') return;
    options.log(
      `the session ended during start-up (${state.reason}); the app will open on the sign-in gate`,
    );
    options.raiseWall();
  });
}
