import type { Log } from '../common/log.ts';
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
