import type { Unsubscribe } from '../common/signal.ts';

export interface SessionUser {
  readonly id: string;
  readonly email?: string | undefined;
  readonly displayName?: string | undefined;
}

export type SignedOutReason =
  /** Nothing is stored, or a sign-in was not completed. */
  | 'no-session'
  /** The user signed out. */
  | 'signed-out'
  /** The auth server refused the refresh token. */
  | 'session-expired'
  /** The stored session is from a version without organizations. */
  | 'organization-required';

export type SessionState =
  | { readonly status: 'signed-out'; readonly reason: SignedOutReason }
  | {
      readonly status: 'awaiting-browser';
      readonly authorizeUrl: string;
      readonly expiresAt: number;
    }
  | SignedInState;

/**
 * One user in one workspace. The state is replaced when more becomes known, such as the workspace
 * after a sign-in. Its signal then stays the same.
 */
export interface SignedInState {
  readonly status: 'signed-in';
  readonly user: SessionUser | undefined;
  /** Undefined until the app server has named the workspace. */
  readonly workspaceSlug: string | undefined;
  readonly workspaceName: string | undefined;
  readonly organizationName: string | undefined;
  /**
   * Aborts when this user begins to sign out, when the session ends, and when the user or the
   * workspace changes. Pass it to work that is done for this user, or check it after each wait.
   */
  readonly signal: AbortSignal;
}

export interface LoginAttempt {
  readonly authorizeUrl: string;
  readonly expiresAt: number;
  /** Resolves to false if the system browser could not be opened. Never rejects. */
  readonly browserOpened: Promise<boolean>;
  /** Never rejects. */
  readonly completed: Promise<LoginOutcome>;
}

export type LoginOutcome =
  | { readonly kind: 'signed-in'; readonly user: SessionUser | undefined }
  /** The keychain is unlocked, so the stored session can be read again. */
  | { readonly kind: 'restored' }
  | { readonly kind: 'cancelled' }
  | {
      readonly kind: 'incomplete';
      readonly reason:
        | 'code-rejected'
        | 'denied'
        | 'expired'
        | 'consumed'
        | 'invalid-flow'
        | 'timeout';
      /** The server's error code, only for "denied". */
      readonly detail?: string;
    }
  | { readonly kind: 'failed'; readonly code: string; readonly message: string }
  /** The user has signed in, but the session could not be stored, so it was revoked. */
  | { readonly kind: 'not-stored'; readonly message: string }
  | { readonly kind: 'no-organization' }
  | { readonly kind: 'multiple-organizations'; readonly count: number };

/** Signs users in and out. Only this component decides who is signed in on this computer. */
export interface SessionManager {
  getState(): SessionState;
  /**
   * Returns true if there is a stored session that cannot be read now, for example because the
   * keychain is locked. No user is signed in then, but the data of the last one must stay.
   */
  isUnreadable(): boolean;
  getOrganizationId(): string | null;
  subscribe(listener: (state: SessionState) => void): Unsubscribe;
  /** Sets the state from the stored session, without any network request. */
  restore(): SessionState;
  /**
   * Rejects if the sign-in cannot begin, with an `AuthStoreError` if the session could not be
   * stored. If unlocking the keychain makes a stored session readable, the user is signed in
   * without the browser.
   */
  startLogin(): Promise<LoginAttempt>;
  cancelLogin(): Promise<void>;
  /** Returns a valid access token, or null if nobody is signed in. */
  getAccessToken(): Promise<string | null>;
  /** Returns a new access token. Call if a server has refused the current one. */
  refreshAccessToken(): Promise<string | null>;
  rememberWorkspace(slug: string, name: string): void;
  /**
   * Aborts the signal of the signed-in state, which ends all work for the user. Access tokens stay
   * valid until `signOut`, so that servers can still be told.
   */
  beginSignOut(): void;
  signOut(): Promise<void>;
}

/**
 * Returns the signed-in user's state. Returns undefined if no user is signed in, or if the user has
 * begun to sign out.
 */
export function signedInState({
  getState,
}: Pick<SessionManager, 'getState'>): SignedInState | undefined {
  const state = getState();
  return state.status === 'signed-in' && !state.signal.aborted ? state : undefined;
}

/** Returns null if `signedInState` is undefined or the user's id is not known yet. */
export function signedInUserId(session: Pick<SessionManager, 'getState'>): string | null {
  return signedInState(session)?.user?.id || null;
}

/** Returns the workspace's slug. Undefined if nobody is signed in or it is not known yet. */
export function signedInWorkspace(session: Pick<SessionManager, 'getState'>): string | undefined {
  return signedInState(session)?.workspaceSlug || undefined;
}
