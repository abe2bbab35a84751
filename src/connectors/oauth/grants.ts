import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorCredentials } from '../credentials.ts';
import type { CredentialStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient, RefreshResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';
import type { TokenRevoker } from './token-revoker.ts';

/**
 * The grants of all connectors, by storage key: those that are stored, and renewed ones that could not be
 * stored yet. There is one for the app, and it outlives the controllers: the refresh token that a renewal
 * has spent must not be sent again by the controller that is built next.
 */
export interface ConnectorGrants {
  /** A grant that waits to be stored counts before the stored one, and is written when that can be done. */
  read(storageKey: string): ConnectorCredentials | undefined;
  /** Whether there surely is none: after `read` found none, it may only be out of reach. */
  isMissing(storageKey: string): boolean;
  /** Throws a `CredentialStoreError` or the file's error. */
  write(storageKey: string, credentials: ConnectorCredentials): void;
  /** Throws the file's error. Several at once take no space on the disk when none is left. */
  clear(...storageKeys: readonly string[]): void;
  keys(): readonly string[];
  /**
   * Renews a grant, and replaces or removes it by the answer. Callers share the renewal that runs for the
   * storage key, whichever controller began it. What it means for the connector's status is theirs to say.
   */
  refresh(holder: GrantHolder): Promise<GrantRefresh>;
  /** Settles when no renewal runs for the storage key. Never rejects. */
  renewalEnded(storageKey: string): Promise<void>;
  /** Has a grant revoked that nobody is going to store. `reason` begins the log line. */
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
      /** False: it is held in memory, since it cannot be written now. */
      readonly stored: boolean;
    }
  /** A connect or disconnect changed the grant meanwhile; nothing of this renewal was kept. */
  | { readonly kind: 'superseded' }
  /** There is none to renew. */
  | { readonly kind: 'missing' }
  /** All but "client_refused" and "unavailable" have removed the grant. */
  | Exclude<RefreshResult, { readonly kind: 'refreshed' }>;

export interface ConnectorGrantsOptions {
  readonly store: CredentialStore;
  readonly oauthClient: Pick<ConnectorOAuthClient, 'refresh'>;
  readonly tokenRevoker: Pick<TokenRevoker, 'revoke'>;
}

interface Renewal {
  readonly result: Promise<GrantRefresh>;
  /** Somebody has written or cleared the grant since it began. */
  superseded: boolean;
}

export function createConnectorGrants(options: ConnectorGrantsOptions): ConnectorGrants {
  const { store, oauthClient, tokenRevoker } = options;
  /** Renewed, and not stored yet. */
  const held = new Map<string, ConnectorCredentials>();
  const renewals = new Map<string, Renewal>();

  function storeHeld(storageKey: string): boolean {
    const credentials = held.get(storageKey);
    if (!credentials) return true;
    try {
      store.write(storageKey, credentials);
    } catch {
      return false;
    }
    return held.delete(storageKey);
  }

  function read(storageKey: string): ConnectorCredentials | undefined {
    storeHeld(storageKey);
    return held.get(storageKey) ?? store.read(storageKey);
  }

  const isMissing = (storageKey: string) => !held.has(storageKey) && store.isMissing(storageKey);

  function supersede(storageKey: string): void {
    const renewal = renewals.get(storageKey);
    if (renewal) renewal.superseded = true;
    held.delete(storageKey);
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

  /** One that cannot be read now has not been changed by anybody. */
  function isStillStored(storageKey: string, { refreshToken }: ConnectorCredentials): boolean {
    const now = read(storageKey);
    return now ? now.refreshToken === refreshToken : !isMissing(storageKey);
  }

  async function renew(holder: GrantHolder, isSuperseded: () => boolean): Promise<GrantRefresh> {
    const { storageKey, discovery, log } = holder;
    const sent = read(storageKey);
    if (!sent) {
      if (isMissing(storageKey)) return { kind: 'missing' };
      return { kind: 'unavailable', message: 'The stored credentials cannot be read now' };
    }
    const answer = await oauthClient.refresh(sent, discovery);
    if (isSuperseded() || !isStillStored(storageKey, sent)) {
      if (answer.kind === 'refreshed') discard(holder, answer.credentials, 'superseded refresh');
      log('refresh: superseded; no credential or status changes applied');
      return { kind: 'superseded' };
    }
    if (answer.kind === 'unavailable' || answer.kind === 'client_refused') return answer;
    if (answer.kind === 'refreshed') {
      held.set(storageKey, answer.credentials);
      return { ...answer, stored: storeHeld(storageKey) };
    }
    try {
      clear(storageKey);
    } catch (error) {
      // It is worth nothing, and the next renewal will find that again.
      log(`refresh: stage=clear code=write_failed (${describeError(error)})`);
    }
    return answer;
  }

  return Object.freeze<ConnectorGrants>({
    read,
    isMissing,
    write(storageKey, credentials) {
      store.write(storageKey, credentials);
      supersede(storageKey);
    },
    clear,
    keys: () => [...new Set([...store.keys(), ...held.keys()])],
    refresh(holder) {
      const { storageKey } = holder;
      const running = renewals.get(storageKey);
      if (running && !running.superseded) return running.result;
      const result = renew(holder, () => renewal.superseded).finally(() => {
        if (renewals.get(storageKey) === renewal) renewals.delete(storageKey);
      });
      const renewal: Renewal = { result, superseded: false };
      renewals.set(storageKey, renewal);
      return result;
    },
    async renewalEnded(storageKey) {
      await renewals.get(storageKey)?.result.catch(() => {});
    },
    discard,
  });
}
