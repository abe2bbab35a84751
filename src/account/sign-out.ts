import type { Language } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import type { MessageOptions } from '../platform/platform.ts';
import type { SessionManager } from './session.ts';
import type { OpenSignInGateOptions } from './sign-in-gate.ts';
import type { SignInWall } from './sign-in-wall.ts';

/** "erase" also deletes everything that the harness keeps on this computer. */
export type SignOutGesture = 'sign-out' | 'erase';

export interface SignOut {
  /** From the question until the sign-in page that follows has done its work. */
  readonly running: boolean;
  /** Asks first. Never fails: a failure is shown to the person. */
  signOutAndReturnToGate(gesture?: SignOutGesture): Promise<void>;
}

export interface SignOutOptions {
  readonly session: SessionManager;
  readonly wall: SignInWall;
  readonly locale: () => Language;
  readonly quitting: () => boolean;
  /** Everything that the harness keeps; its backups lie beside it. */
  readonly harnessHome: string;
  readonly log: Log;

  /** Owned by the main window when there is one; answers the chosen button's index. */
  readonly showMessage: (message: MessageOptions) => Promise<number>;
  readonly showUnexpectedError: (error: unknown) => void;

  readonly raiseSignInWall: () => void;
  readonly stopHarnessBehindTheWall: () => Promise<void>;
  /**
   * Forgets what the pages stored, and refuses their further changes until the next launch:
   * nothing may write into the home that is being deleted.
   */
  readonly erasePageStorage: () => void | Promise<void>;
  readonly openSignInGate: (options: OpenSignInGateOptions) => Promise<void>;
  /** Called when `running` has become false; the session may have ended meanwhile. */
  readonly onFinished: () => void;
}
