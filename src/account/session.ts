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
  | {
      readonly status: 'signed-in';
      readonly user: SessionUser | undefined;
      readonly workspaceSlug: string | undefined;
      readonly workspaceName: string | undefined;
      readonly organizationName: string | undefined;
    };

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
  signOut(): Promise<void>;
}

export function signedInUserId({ getState }: Pick<SessionManager, 'getState'>): string | null {
  const state = getState();
  return (state.status === 'signed-in' && state.user?.id) || null;
}

/** Its slug; nothing before it is known. */
export function signedInWorkspace({
  getState,
}: Pick<SessionManager, 'getState'>): string | undefined {
  const state = getState();
  return (state.status === 'signed-in' && state.workspaceSlug) || undefined;
}
