import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { Unsubscribe } from '../common/signal.ts';
import type { SessionManager, SignedOutReason } from './session.ts';

/** Takes the person back to the sign-in page when the session ends while the app is open. */
export interface SessionGuard {
  /** The first check, begun at the start. */
  readonly verified: Promise<void>;
  /**
   * Makes sure that somebody is still signed in; never fails. Called at every focus of a window and
   * at the end of every sign-out, and settles after the return to the sign-in page, if there is one.
   */
  revalidate(): Promise<void>;
  stop(): void;
}

export interface SessionGuardOptions {
  readonly session: SessionManager;
  /** The wall is down, and neither a quit nor a sign-out by the person runs. */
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

  /** Why nobody is signed in although the app is open; nothing while all is well. */
  function endedInside(): SignedOutReason | undefined {
    const state = session.getState();
    return !stopped && isAdmitted() && state.status === 'signed-out' ? state.reason : undefined;
  }

  function noticeEnd(): void {
    const reason = endedInside();
    if (reason && !ending) ending = endStay(reason);
  }

  /**
   * Returning lasts until somebody is let in again. A session that ends in that very moment is
   * noticed here.
   */
  async function endStay(first: SignedOutReason): Promise<void> {
    for (let reason: SignedOutReason | undefined = first; reason; reason = endedInside()) {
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
    noticeEnd();
    if (!stopped && isAdmitted() && session.getState().status === 'signed-in') {
      await session.getAccessToken();
    }
    await ending;
  }

  const unsubscribe = session.subscribe((state) => {
    // A person who signs out has steps of their own.
    if (state.status === 'signed-out' && state.reason !== 'signed-out') noticeEnd();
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

/** Until the guard stands: a session that ends while the app starts leads to the sign-in page. */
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
