import { createSignal } from '../common/signal.ts';
import type { LoginOutcome, SessionManager, SessionState } from './session.ts';

export const SIGNED_IN: Extract<SessionState, { status: 'signed-in' }> = {
  status: 'signed-in',
  user: { id: 'ann' },
  workspaceSlug: undefined,
  workspaceName: undefined,
  organizationName: undefined,
};

/** For tests: a session that changes only when the test says so. */
export function createScriptedSession(first: SessionState) {
  const changed = createSignal<[SessionState]>((error) => {
    throw error;
  });
  let state = first;
  let attempt = Promise.withResolvers<LoginOutcome>();

  function change(next: SessionState): void {
    state = next;
    changed.emit(next);
  }

  const session: SessionManager = {
    getState: () => state,
    isUnreadable: () => false,
    getOrganizationId: () => null,
    subscribe: changed.subscribe,
    restore: () => state,
    async startLogin() {
      attempt = Promise.withResolvers();
      change({ status: 'awaiting-browser', authorizeUrl: 'https://auth.test/flow', expiresAt: 0 });
      return {
        authorizeUrl: 'https://auth.test/flow',
        expiresAt: 0,
        browserOpened: Promise.resolve(true),
        completed: attempt.promise,
      };
    },
    async cancelLogin() {
      if (state.status === 'awaiting-browser') finishLogin({ kind: 'cancelled' });
    },
    getAccessToken: async () => (state.status === 'signed-in' ? 'token' : null),
    refreshAccessToken: async () => null,
    rememberWorkspace(workspaceSlug, workspaceName) {
      if (state.status === 'signed-in') change({ ...state, workspaceSlug, workspaceName });
    },
    async signOut() {
      change({ status: 'signed-out', reason: 'signed-out' });
    },
  };

  /** What the browser sign-in comes to. */
  function finishLogin(outcome: LoginOutcome): void {
    const signedIn = ['signed-in', 'restored'].includes(outcome.kind);
    change(signedIn ? SIGNED_IN : { status: 'signed-out', reason: 'no-session' });
    attempt.resolve(outcome);
  }

  return { session, change, finishLogin };
}
