import type { Log } from '../common/log.ts';
import { isOneOf } from '../common/records.ts';
import { STARTUP_FAILURE_ACTIONS } from './page-api.ts';

/** Allows a caller to pass the wall although nobody is signed in. */
export interface SignInWallPass {
  readonly startupFailure: true;
  readonly action?: string;
}

/** The pass for the startup failure page. */
export const STARTUP_FAILURE_PAGE: SignInWallPass = Object.freeze({ startupFailure: true });

/** Prevents the use of the agent until the user has signed in. */
export interface SignInWall {
  /** True if the user is signed in and has entered the app. */
  readonly admitted: boolean;
  admit(): void;
  raise(): void;
  /**
   * Returns whether the caller may continue. `door` describes what it wants to do, such as "start
   * Harness".
   */
  allows(door: string, pass?: SignInWallPass): boolean;
}

export function createSignInWall(options: {
  readonly admitted?: boolean;
  readonly log: Log;
}): SignInWall {
  const { log } = options;
  let admitted = options.admitted ?? true;
  return Object.freeze<SignInWall>({
    get admitted() {
      return admitted;
    },
    admit() {
      if (!admitted) log('the sign-in wall is down');
      admitted = true;
    },
    raise() {
      if (admitted) log('the sign-in wall is up');
      admitted = false;
    },
    allows(door, pass) {
      if (admitted) return true;
      const action = pass?.action;
      if (pass && (action === undefined || isOneOf(STARTUP_FAILURE_ACTIONS, action))) {
        const what = action === undefined ? door : `${door} (${action})`;
        log(
          `allowed to ${what} with nobody signed in on this machine: the startup failure page exception, retry, export diagnostics and quit only`,
        );
        return true;
      }
      const what = action === undefined ? door : `${door} (${withoutArgument(action)})`;
      log(`refused to ${what}: nobody is signed in on this machine`);
      return false;
    },
  });
}

/** Hides the argument after the colon, because it may be a secret. */
function withoutArgument(action: string): string {
  return action.replace(/:.*/s, ':…');
}
