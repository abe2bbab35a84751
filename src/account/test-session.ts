import type { LoginOutcome, SessionManager, SignedInState } from './session.ts';
import { createSessionState, type NextSessionState } from './session-state.ts';

export const SIGNED_IN: SignedInState = {
  status: 'signed-in',
  user: { id: 'ann' },
  workspaceSlug: undefined,
  workspaceName: undefined,
  organizationName: undefined,
  signal: new AbortController().signal,
};

/** Creates a session for tests, which changes only when the test says so. */
export function createScriptedSession(first: NextSessionState) {
  const current = createSessionState((error) => {
    throw error;
  });
  const change = current.set;
  let attempt = Promise.withResolvers<LoginOutcome>();
  change(first);

  const session: SessionManager = {
    getState: current.get,
    isUnreadable: () => false,
    getOrganizationId: () => null,
    subscribe: current.subscribe,
    restore: current.get,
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
      if (current.get().status === 'awaiting-browser') finishLogin({ kind: 'cancelled' });
    },
    getAccessToken: async () => (current.get().status === 'signed-in' ? 'token' : null),
    refreshAccessToken: async () => null,
    rememberWorkspace(workspaceSlug, workspaceName) {
      const state = current.get();
      if (state.status === 'signed-in') change({ ...state, workspaceSlug, workspaceName });
    },
    beginSignOut: current.beginSignOut,
    async signOut() {
      change({ status: 'signed-out', reason: 'signed-out' });
    },
  };

  /** Completes the sign-in in the browser with this result. */
  function finishLogin(outcome: LoginOutcome): void {
    const signedIn = ['signed-in', 'restored'].includes(outcome.kind);
    change(signedIn ? SIGNED_IN : { status: 'signed-out', reason: 'no-session' });
    attempt.resolve(outcome);
  }

  return { session, change, finishLogin };
}
