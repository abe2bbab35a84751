import type { Unsubscribe } from '../common/signal.ts';

export interface SessionUser {
  readonly id: string;
  readonly email?: string | undefined;
  readonly displayName?: string | undefined;
}

export type SignedOutReason =
  /** Nothing is stored, or a sign-in ended without signing in. */
  | 'no-session'
  /** The person signed out. */
  | 'signed-out'
  /** The auth server refused the refresh token. */
  | 'session-expired'
  /** A stored session from before sessions were bound to an organization. */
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
  /** Whether the system's browser took the address. Never fails. */
  readonly browserOpened: Promise<boolean>;
  /** Never fails. */
  readonly completed: Promise<LoginOutcome>;
}

export type LoginOutcome =
  | { readonly kind: 'signed-in'; readonly user: SessionUser | undefined }
  /** The stored session can be read again. */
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
      /** The server's denial code, with "denied" alone. */
      readonly detail?: string;
    }
  | { readonly kind: 'failed'; readonly code: string; readonly message: string }
  /** Signed in at the server, which was told to forget it. */
  | { readonly kind: 'not-stored'; readonly message: string }
  | { readonly kind: 'no-organization' }
  | { readonly kind: 'multiple-organizations'; readonly count: number };

/** The one source of who is signed in on this computer. */
export interface SessionManager {
  getState(): SessionState;
  /**
   * Whether a session is stored that cannot be read now, because the secret store is locked for example.
   * Nobody is signed in then, but nothing of theirs may go either.
   */
  isUnreadable(): boolean;
  getOrganizationId(): string | null;
  subscribe(listener: (state: SessionState) => void): Unsubscribe;
  /** Sets the state from what is stored, without any network request. */
  restore(): SessionState;
  /**
   * Rejects when it cannot begin: with an `AuthStoreError` when no session could be stored. Who has only
   * had to unlock the secret store is signed in again, without the browser.
   */
  startLogin(): Promise<LoginAttempt>;
  cancelLogin(): Promise<void>;
  /** A token to send now, or null when nobody is signed in. */
  getAccessToken(): Promise<string | null>;
  /** After the server refused the token: a new one, whatever the old one's age. */
  refreshAccessToken(): Promise<string | null>;
  rememberWorkspace(slug: string, name: string): void;
  /**
   * Ends all work for the user: the signal of the state aborts. Access tokens stay valid until
   * `signOut`, so that servers can still be told.
   */
  beginSignOut(): void;
  signOut(): Promise<void>;
}

/** Returns who is signed in. Undefined if nobody is, or if the user has begun to sign out. */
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
