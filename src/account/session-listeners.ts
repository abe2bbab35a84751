import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';

/** What belongs to the person who is signed in, and follows them in and out. */
export interface SessionListener {
  /** What it does at a sign-out, as the log calls it: "clearing connector credentials". */
  readonly signOutStep: string;
  /** Somebody was let in by the sign-in page. Not waited for: what fails is told in the log. */
  onSignIn?(): Promise<void>;
  /** Somebody signs out, and can still be recognised by the servers. */
  onSigningOut?(): Promise<void>;
  /** They have signed out. */
  onSignedOut?(): Promise<void>;
}

export interface SessionListeners {
  add(listener: SessionListener): void;
  signedIn(): void;
  /** Settles when each has done its part. What fails is told in the log, and keeps no other back. */
  signingOut(): Promise<void>;
  signedOut(): Promise<void>;
}

export function createSessionListeners(log: Log): SessionListeners {
  const listeners: SessionListener[] = [];

  async function part(
    step: 'onSigningOut' | 'onSignedOut',
    describe: (what: string, reason: string) => string,
  ): Promise<void> {
    const parts = listeners.map(async (listener) => {
      try {
        await listener[step]?.();
      } catch (error) {
        const line = describe(listener.signOutStep, describeError(error));
        log(`[desktop] sign-out: ${line}`);
      }
    });
    await Promise.all(parts);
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
    signingOut: () => part('onSigningOut', (what, reason) => `${what} failed (${reason})`),
    signedOut: () => part('onSignedOut', (what, reason) => `${what} failed: ${reason}`),
  });
}
