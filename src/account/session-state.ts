import { isDeepStrictEqual } from 'node:util';
import { createSignal, type Unsubscribe } from '../common/signal.ts';
import type { SessionState, SignedInState } from './session.ts';

/** A session state that does not have its signal yet. */
export type NextSessionState = Exclude<SessionState, SignedInState> | Omit<SignedInState, 'signal'>;

/** Holds the session's state, and decides when a signed-in state's signal aborts. */
export interface CurrentSessionState {
  get(): SessionState;
  /** Does nothing if at most the user's name or e-mail address has changed. */
  set(next: NextSessionState): void;
  /** Aborts the signal of the signed-in state, which stays until the sign-out is complete. */
  beginSignOut(): void;
  subscribe(listener: (state: SessionState) => void): Unsubscribe;
}

export function createSessionState(onListenerError: (error: unknown) => void): CurrentSessionState {
  const changed = createSignal<[SessionState]>(onListenerError);
  let state: SessionState = { status: 'signed-out', reason: 'no-session' };
  /** Belongs to the signed-in state. Replaced when the user or the workspace changes. */
  let controller = new AbortController();

  return Object.freeze<CurrentSessionState>({
    get: () => state,
    set(next) {
      if (isSameState(state, next)) return;
      const ended = keepsSignal(state, next) ? undefined : controller;
      if (ended) controller = new AbortController();
      const current = next.status === 'signed-in' ? { ...next, signal: controller.signal } : next;
      state = current;
      // Abort before the listeners run, because they may start work for the next user.
      ended?.abort();
      changed.emit(current);
    },
    beginSignOut: () => controller.abort(),
    subscribe: changed.subscribe,
  });
}

/** Compares the user by id only: a new name or e-mail address alone is not reported. */
function isSameState(before: NextSessionState, after: NextSessionState): boolean {
  return isDeepStrictEqual(withUserIdOnly(before), withUserIdOnly(after));
}

function withUserIdOnly(state: NextSessionState): object {
  return state.status === 'signed-in'
    ? { ...state, user: state.user?.id, signal: undefined }
    : state;
}

function keepsSignal(before: SessionState, after: NextSessionState): boolean {
  if (before.status !== 'signed-in' || after.status !== 'signed-in') return false;
  // Once sign-out has begun, only a new session gets a new signal.
  if (before.signal.aborted) return true;
  return (
    isSameOrNewlyKnown(before.user?.id, after.user?.id) &&
    isSameOrNewlyKnown(before.workspaceSlug, after.workspaceSlug)
  );
}

/**
 * Returns true for a value that was unknown before, because the server may name the user or the
 * workspace only after sign-in.
 */
function isSameOrNewlyKnown(before: string | undefined, after: string | undefined): boolean {
  return before === undefined || before === after;
}
