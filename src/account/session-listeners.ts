import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';

/** Called at sign-in and sign-out, for everything that belongs to the signed-in user. */
export interface SessionListener {
  /** Describes the part of the sign-out in the log, such as "clearing connector credentials". */
  readonly signOutStep: string;
  /** Called after sign-in. Not awaited: errors are only logged. */
  onSignIn?(): Promise<void>;
  /** Called while the user signs out, when servers still accept their access token. */
  onSigningOut?(): Promise<void>;
  /** Called after the user has signed out. */
  onSignedOut?(): Promise<void>;
}

export interface SessionListeners {
  add(listener: SessionListener): void;
  signedIn(): void;
  /**
   * Resolves when all listeners have finished. Errors are logged, and do not stop other listeners.
   */
  signingOut(): Promise<void>;
  signedOut(): Promise<void>;
}

export function createSessionListeners(log: Log): SessionListeners {
  const listeners: SessionListener[] = [];

  async function callListeners(
    step: 'onSigningOut' | 'onSignedOut',
    describe: (what: string, reason: string) => string,
  ): Promise<void> {
    const calls = listeners.map(async (listener) => {
      try {
        await listener[step]?.();
      } catch (error) {
        const line = describe(listener.signOutStep, describeError(error));
        log(`[desktop] sign-out: ${line}`);
      }
    });
    await Promise.all(calls);
  }

  return Object.freeze<SessionListeners>({
    add: (listener) => void listeners.push(listener),
    signedIn() {
      for (const listener of listeners) {
        listener
          .onSignIn?.()
          .catch((error) => log(`[desktop] after the sign-in: ${describeError(error)}`));
      }
    },
    signingOut: () => callListeners('onSigningOut', (what, reason) => `${what} failed (${reason})`),
    signedOut: () => callListeners('onSignedOut', (what, reason) => `${what} failed: ${reason}`),
  });
}
