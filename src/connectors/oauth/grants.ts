import type { ConnectorCredentials } from '../credentials.ts';
import type { RefreshResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

/**
 * The grants of all connectors, by storage key: those that are stored, and renewed ones that could not be
 * stored yet. There is one for the app, and it outlives the controllers: the refresh token that a renewal
 * has spent must not be sent again by the controller that is built next.
 */
export interface ConnectorGrants {
  /** A grant that waits to be stored counts before the stored one, and is written when that can be done. */
  read(storageKey: string): ConnectorCredentials | undefined;
  /** Throws a `CredentialStoreError` or the file's error. */
  write(storageKey: string, credentials: ConnectorCredentials): void;
  /** Throws the file's error. */
  clear(storageKey: string): void;
  /**
   * Renews a grant, and replaces or removes it by the answer. Callers share the renewal that runs for the
   * storage key, whichever controller began it. The outcome is not yet anybody's status.
   */
  refresh(storageKey: string, discovery: OAuthDiscovery): Promise<GrantRefresh>;
}

export type GrantRefresh =
  | {
      readonly kind: 'refreshed';
      readonly credentials: ConnectorCredentials;
      /** False: it is held in memory, since it cannot be written now. */
      readonly stored: boolean;
    }
  /** A connect or disconnect changed the grant meanwhile. The new one belongs to nobody: revoke it. */
  | { readonly kind: 'superseded'; readonly unused: ConnectorCredentials | undefined }
  /** There is none to renew. */
  | { readonly kind: 'missing' }
  /** The first three have removed the grant. */
  | Exclude<RefreshResult, { readonly kind: 'refreshed' }>;
