import type { RevocableGrant } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

/**
 * Has authorization servers forget the grants that were given up. What a server could not be told now is
 * kept enciphered and tried again, also after a restart, until it has answered.
 */
export interface TokenRevoker {
  /**
   * The record is written before this first waits, so the caller can forget the grant at once. Settles
   * with the first attempt, and never rejects.
   */
  revoke(request: TokenRevokeRequest): Promise<TokenRevokeOutcome>;
  /** Tries all that are kept, due or not; settles when each has been tried. */
  retryPending(trigger: 'refresh' | 'resume'): Promise<void>;
  /** Whether a revocation of this connector is kept after a first attempt that failed. */
  isPending(storageKey: string): boolean;
  /** No attempt begins by itself after this; `revoke` still works. */
  stop(): void;
}

export interface TokenRevokeRequest {
  readonly connectorId: string;
  /** The connector's storage key. */
  readonly connectorKey: string;
  /**
   * Whose grant it is: kept, it is dropped once somebody else is signed in. Absent: whoever is signed in
   * now. Null: nobody's, as a grant that was never stored; it is revoked whoever is signed in.
   */
  readonly userId?: string | null | undefined;
  readonly credentials: RevocableGrant;
  readonly discovery: OAuthDiscovery;
}

/** "dropped": the server cannot or will not revoke it; "pending": it is tried again. */
export type TokenRevokeOutcome = 'revoked' | 'dropped' | 'pending';
