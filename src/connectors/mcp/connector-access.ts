import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { GrantHolder } from '../oauth/grants.ts';
import type { ManagedTokenOutcome } from '../oauth/managed-token-source.ts';
import { type McpClient, REQUEST_REFUSALS, type RpcOutcome } from './client.ts';
import type { ConnectorState } from './connector-state.ts';
import type { ConnectorControllerOptions, ConnectorStatus } from './controller.ts';
import type { AccessTokenOutcome, AuthedOutcome, TerminalOutcome } from './outcomes.ts';
import { GRANT_REVOKED_MESSAGE, NEEDS_RECONNECT_MESSAGE } from './texts.ts';

/**
 * Provides the access token for each request to a connector's server: from a stored grant, from the
 * user's sign-in, or none for an anonymous server. Refreshes a refused token once, and updates the
 * connector's status after a refusal.
 */
export interface ConnectorAccess {
  /** Identifies the connector for `ConnectorGrants`. Its `discovery` is always current. */
  readonly holder: GrantHolder;
  /** Uses the address of the protected-resource metadata that a 401 response has named. */
  discoverAt(resourceMetadataUrl: string | undefined, during: string): void;
  /** Sets whether requests may be sent without a token. */
  setAnonymous(anonymous: boolean): void;
  /** True if the connector needs a new sign-in, although "initialize" may work without one. */
  readonly needsSignIn: boolean;
  /** Call after a failed sign-in, so that the next connect tries again without one. */
  forgetSignIn(): void;
  /** Returns true if there is a grant, even if the locked secret store hides it. */
  hasGrant(): boolean;
  /** Obtains a new access token, even if the current one has not expired. */
  refreshedAccessToken(): Promise<AccessTokenOutcome>;
  /** Performs a request, and repeats it once with a new token if the server responds 401. */
  withAuthRetry(request: AuthorizedRequest): Promise<AuthedOutcome>;
}

export interface AuthorizedRequest {
  readonly generation: number;
  readonly perform: (accessToken: string | undefined) => Promise<RpcOutcome>;
  /** Remaining lifetime that a managed token must have. */
  readonly minimumValidityMs?: number | undefined;
}

const NEEDS_RECONNECT = { kind: 'needs_reconnect', message: NEEDS_RECONNECT_MESSAGE } as const;

/** Connector status and outcome after a refused refresh. */
const REFUSED_REFRESHES = {
  grant_revoked: {
    status: { kind: 'grant_revoked', message: GRANT_REVOKED_MESSAGE },
    outcome: { kind: 'grant_revoked' },
  },
  scope_not_granted: {
    status: { kind: 'not_connected', reason: 'not_granted' },
    outcome: { kind: 'scope_not_granted' },
  },
  invalid_grant: { status: NEEDS_RECONNECT, outcome: { kind: 'needs_reconnect' } },
  client_refused: { status: NEEDS_RECONNECT, outcome: { kind: 'needs_reconnect' } },
} as const satisfies Record<string, { status: ConnectorStatus; outcome: TerminalOutcome }>;

export interface ConnectorAccessOptions {
  readonly connector: ConnectorControllerOptions;
  readonly state: ConnectorState;
  readonly mcp: McpClient;
  /** Called when the grant was refreshed. */
  readonly onRefreshed: () => void;
  readonly log: Log;
}

export function createConnectorAccess(options: ConnectorAccessOptions): ConnectorAccess {
  const { connector, state, mcp, onRefreshed, log } = options;
  const { connectorId, storageKey, grants, managedAccess, enabledConnectorsStore } = connector;
  let discovery = {
    resource: connector.mcpEndpointUrl,
    resourceMetadataUrl: connector.resourceMetadataUrl,
    preferredAuthorizationServer: connector.preferredAuthorizationServer,
  };
  let anonymous = false;
  let needsSignIn = false;
  let refreshing: Promise<AccessTokenOutcome> | undefined;

  const holder: GrantHolder = Object.freeze({
    connectorId,
    storageKey,
    get discovery() {
      return discovery;
    },
    log,
  });

  function discoverAt(resourceMetadataUrl: string | undefined, during: string): void {
    if (!resourceMetadataUrl || resourceMetadataUrl === discovery.resourceMetadataUrl) return;
    discovery = { ...discovery, resourceMetadataUrl };
    log(`${during}: using the protected-resource metadata URL named by the 401 challenge`);
  }

  /** Returns true for a grant that can be read once the secret store is unlocked. */
  function isGrantLocked(): boolean {
    return grants.keys().includes(storageKey) && !connector.secretStore.isEncryptionAvailable();
  }

  function withdrawUntilSignIn(status: ConnectorStatus): void {
    needsSignIn = true;
    state.withdraw(status);
  }

  async function currentAccessToken(minimumValidityMs?: number): Promise<AccessTokenOutcome> {
    if (managedAccess) {
      return readManagedToken(await managedAccess.tokens.token(discovery, minimumValidityMs));
    }
    const credentials = grants.read(storageKey);
    if (credentials) return { kind: 'ok', accessToken: credentials.accessToken };
    if (anonymous) return { kind: 'ok' };
    return grants.isMissing(storageKey)
      ? recordMissingGrant()
      : { kind: 'unavailable', message: 'The stored credentials cannot be read now' };
  }

  /**
   * Handles a missing grant: another connector with the same address was disconnected, or the file
   * was deleted.
   */
  function recordMissingGrant(): AccessTokenOutcome {
    if (!state.hasConnection) return { kind: 'not_connected' };
    mcp.dropSession();
    withdrawUntilSignIn(NEEDS_RECONNECT);
    log('the stored grant is gone — needs a reconnect to authorize');
    return { kind: 'needs_reconnect' };
  }

  function readManagedToken(outcome: ManagedTokenOutcome): AccessTokenOutcome {
    switch (outcome.kind) {
      case 'ok':
        return outcome;
      case 'superseded':
        return { kind: 'not_connected' };
      case 'unavailable':
        return { kind: 'unavailable', message: `login token exchange: ${outcome.code}` };
      case 'not_granted': {
        const { code, everExchanged } = outcome;
        const status: ConnectorStatus = everExchanged
          ? { kind: 'grant_revoked', message: GRANT_REVOKED_MESSAGE }
          : { kind: 'not_granted' };
        if (state.status.kind !== status.kind) {
          log(`exchange: ${everExchanged ? '已收回' : '未开放'} (orvane_error=${code})`);
        }
        mcp.dropSession();
        state.withdraw(status);
        return { kind: everExchanged ? 'grant_revoked' : 'scope_not_granted' };
      }
      case 'failed':
        log(`exchange: refused locally (${outcome.code}); not retried`);
        mcp.dropSession();
        state.withdraw({ kind: 'not_connected', reason: 'failed' });
        return { kind: 'connect_failed' };
    }
  }

  async function refreshedAccessToken(): Promise<AccessTokenOutcome> {
    if (managedAccess) return readManagedToken(await managedAccess.tokens.renew(discovery));
    refreshing ??= performRefresh().finally(() => {
      refreshing = undefined;
    });
    return refreshing;
  }

  async function performRefresh(): Promise<AccessTokenOutcome> {
    const refresh = await grants.refresh(holder);
    switch (refresh.kind) {
      case 'refreshed':
        log(
          refresh.stored
            ? 'refresh: rotated and persisted'
            : 'refresh: rotated, and held in memory until it can be persisted',
        );
        onRefreshed();
        return { kind: 'ok', accessToken: refresh.credentials.accessToken };
      case 'missing':
      case 'superseded':
        return { kind: 'needs_reconnect' };
      case 'unavailable':
        if (state.status.kind !== 'unavailable') log(`refresh unavailable: ${refresh.message}`);
        state.setUnavailable();
        return refresh;
      default: {
        const { status, outcome } = REFUSED_REFRESHES[refresh.kind];
        withdrawUntilSignIn(status);
        const done = refresh.kind === 'client_refused' ? 'kept' : 'cleared';
        log(`refresh: ${refresh.kind} — ${done} credentials (${refresh.message})`);
        return outcome;
      }
    }
  }

  /** Returns the current token if another request has already refreshed it. */
  async function replaceRefusedToken(refused: string): Promise<AccessTokenOutcome> {
    const current = await currentAccessToken();
    return current.kind === 'ok' && current.accessToken === refused
      ? refreshedAccessToken()
      : current;
  }

  /** Records that a server without authorization now requires it. */
  function recordAnonymousAuthRequired(): AuthedOutcome {
    if (anonymous) {
      anonymous = false;
      mcp.dropSession();
      withdrawUntilSignIn(NEEDS_RECONNECT);
      log('upstream: the anonymous server now answers 401 — needs a reconnect to authorize');
      try {
        enabledConnectorsStore.disable(storageKey);
      } catch (error) {
        // If the mark stays, the next start gets a 401 and tries again to remove it.
        log(`upstream: stage=clear-mark code=write_failed (${describeError(error)})`);
      }
    }
    return { kind: 'needs_reconnect' };
  }

  return Object.freeze<ConnectorAccess>({
    holder,
    discoverAt,
    setAnonymous(value) {
      anonymous = value;
    },
    get needsSignIn() {
      return needsSignIn;
    },
    forgetSignIn() {
      needsSignIn = false;
    },
    hasGrant: () => grants.read(storageKey) !== undefined || isGrantLocked(),
    refreshedAccessToken,
    async withAuthRetry({ generation, perform, minimumValidityMs }) {
      const first = await currentAccessToken(minimumValidityMs);
      if (first.kind !== 'ok') return first;
      const outcome = await perform(first.accessToken);
      if (outcome.kind !== 'unauthorized') return mapRawOutcome(outcome);
      // The address is not stored, so each run of the app learns it again.
      discoverAt(outcome.resourceMetadataUrl, 'upstream');
      if (first.accessToken === undefined) return recordAnonymousAuthRequired();

      log('upstream: 401 — refreshing');
      const second = await replaceRefusedToken(first.accessToken);
      if (second.kind !== 'ok') return second;
      const retried = await perform(second.accessToken);
      if (retried.kind !== 'unauthorized') return mapRawOutcome(retried);
      const message =
        'Upstream rejected the retried call even after a successful credential refresh';
      state.recordUnavailable(generation, message);
      return { kind: 'unavailable', message };
    },
  });
}

function mapRawOutcome(
  outcome: Exclude<RpcOutcome, { readonly kind: 'unauthorized' }>,
): AuthedOutcome {
  const { kind } = outcome;
  if (kind !== 'network_error' && kind !== 'http_error') return outcome;
  const isRefusal = kind === 'http_error' && REQUEST_REFUSALS.includes(outcome.status);
  const { message, mayHaveTakenEffect } = outcome;
  return isRefusal
    ? { kind: 'rpc_error', message }
    : { kind: 'unavailable', message, mayHaveTakenEffect };
}
