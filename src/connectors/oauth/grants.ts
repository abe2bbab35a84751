import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorCredentials } from '../credentials.ts';
import type { CredentialStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient, RefreshResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';
import type { TokenRevoker } from './token-revoker.ts';

/**
 * The grants of all connectors by storage key, including refreshed ones that could not be stored
 * yet. All controllers share it, because a refresh token is valid only once: a new controller must
 * not send one that an earlier controller has used.
 */
export interface ConnectorGrants {
  /** Returns the latest grant. First tries to store it if that has failed before. */
  read(storageKey: string): ConnectorCredentials | undefined;
  /** Returns true only if there is certainly no grant, not if it is unreadable. */
  isMissing(storageKey: string): boolean;
  /** Throws a `CredentialStoreError` or the file's error. */
  write(storageKey: string, credentials: ConnectorCredentials): void;
  /** Throws the file's error. Pass several keys at once, since each write needs free disk space. */
  clear(...storageKeys: readonly string[]): void;
  keys(): readonly string[];
  /**
   * Refreshes a grant, and replaces or deletes it according to the response. Concurrent callers
   * share one refresh, even from different controllers. The caller updates the connector's status.
   */
  refresh(holder: GrantHolder): Promise<GrantRefresh>;
  /** Resolves when no refresh is running for the storage key. Never rejects. */
  refreshEnded(storageKey: string): Promise<void>;
  /** Revokes a grant that will not be stored. `reason` is the start of the log line. */
  discard(holder: GrantHolder, credentials: ConnectorCredentials, reason: string): void;
}

export interface GrantHolder {
  readonly connectorId: string;
  readonly storageKey: string;
  readonly discovery: OAuthDiscovery;
  readonly log: Log;
}

export type GrantRefresh =
  | {
      readonly kind: 'refreshed';
      readonly credentials: ConnectorCredentials;
      /** False if the credentials could not be stored yet and are only in memory. */
      readonly stored: boolean;
    }
  /** The grant was replaced or deleted during the refresh, whose result was discarded. */
  | { readonly kind: 'superseded' }
  /** There is no grant. */
  | { readonly kind: 'missing' }
  /** The grant was deleted, except after "client_refused" and "unavailable". */
  | Exclude<RefreshResult, { readonly kind: 'refreshed' }>;

export interface ConnectorGrantsOptions {
  readonly store: CredentialStore;
  readonly oauthClient: Pick<ConnectorOAuthClient, 'refresh'>;
  readonly tokenRevoker: Pick<TokenRevoker, 'revoke'>;
}

interface Refresh {
  readonly result: Promise<GrantRefresh>;
  /** True if the grant was written or deleted after the refresh began. */
  superseded: boolean;
}

export function createConnectorGrants(options: ConnectorGrantsOptions): ConnectorGrants {
  const { store, oauthClient, tokenRevoker } = options;
  /** Refreshed credentials that could not be stored yet. */
  const unstored = new Map<string, ConnectorCredentials>();
  const refreshes = new Map<string, Refresh>();

  function storeUnstored(storageKey: string): boolean {
    const credentials = unstored.get(storageKey);
    if (!credentials) return true;
    try {
      store.write(storageKey, credentials);
    } catch {
      return false;
    }
    return unstored.delete(storageKey);
  }

  function read(storageKey: string): ConnectorCredentials | undefined {
    storeUnstored(storageKey);
    return unstored.get(storageKey) ?? store.read(storageKey);
  }

  const isMissing = (storageKey: string) =>
    !unstored.has(storageKey) && store.isMissing(storageKey);

  function supersede(storageKey: string): void {
    const refresh = refreshes.get(storageKey);
    if (refresh) refresh.superseded = true;
    unstored.delete(storageKey);
  }

  function clear(...storageKeys: readonly string[]): void {
    for (const storageKey of storageKeys) supersede(storageKey);
    store.clear(...storageKeys);
  }

  function discard(holder: GrantHolder, credentials: ConnectorCredentials, reason: string): void {
    const { connectorId, storageKey: connectorKey, discovery, log } = holder;
    tokenRevoker.revoke({ connectorId, connectorKey, userId: null, credentials, discovery }).then(
      (outcome) => log(`${reason}: unused grant revoke ${outcome}`),
      (error: unknown) =>
        log(`${reason}: stage=revoke code=unexpected_error (${describeError(error)})`),
    );
  }

  /** Returns true for an unreadable grant, too, because it cannot have been replaced. */
  function isStillStored(storageKey: string, { refreshToken }: ConnectorCredentials): boolean {
    const now = read(storageKey);
    return now ? now.refreshToken === refreshToken : !isMissing(storageKey);
  }

  async function runRefresh(
    holder: GrantHolder,
    isSuperseded: () => boolean,
  ): Promise<GrantRefresh> {
    const { storageKey, discovery, log } = holder;
    const sent = read(storageKey);
    if (!sent) {
      if (isMissing(storageKey)) return { kind: 'missing' };
      return { kind: 'unavailable', message: 'The stored credentials cannot be read now' };
    }
    const result = await oauthClient.refresh(sent, discovery);
    if (isSuperseded() || !isStillStored(storageKey, sent)) {
      if (result.kind === 'refreshed') discard(holder, result.credentials, 'superseded refresh');
      log('refresh: superseded; no credential or status changes applied');
      return { kind: 'superseded' };
    }
    if (result.kind === 'unavailable' || result.kind === 'client_refused') return result;
    if (result.kind === 'refreshed') {
      unstored.set(storageKey, result.credentials);
      return { ...result, stored: storeUnstored(storageKey) };
    }
    try {
      clear(storageKey);
    } catch (error) {
      // The invalid grant stays in the file until the next refresh is refused as well.
      log(`refresh: stage=clear code=write_failed (${describeError(error)})`);
    }
    return result;
  }

  return Object.freeze<ConnectorGrants>({
    read,
    isMissing,
    write(storageKey, credentials) {
      store.write(storageKey, credentials);
      supersede(storageKey);
    },
    clear,
    keys: () => [...new Set([...store.keys(), ...unstored.keys()])],
    refresh(holder) {
      const { storageKey } = holder;
      const running = refreshes.get(storageKey);
      if (running && !running.superseded) return running.result;
      const result = runRefresh(holder, () => refresh.superseded).finally(() => {
        if (refreshes.get(storageKey) === refresh) refreshes.delete(storageKey);
      });
      const refresh: Refresh = { result, superseded: false };
      refreshes.set(storageKey, refresh);
      return result;
    },
    async refreshEnded(storageKey) {
      await refreshes.get(storageKey)?.result.catch(() => {});
    },
    discard,
  });
}
