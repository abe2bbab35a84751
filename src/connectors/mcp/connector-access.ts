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
 * Who the connector is to its server: the holder of a grant, a member of the workspace, or anybody. Every
 * request gets its token here, and a refused token is renewed once. What a refusal means for the
 * connector's status is set here too.
 */
export interface ConnectorAccess {
  /** As the grants know it. Its discovery is that of now. */
  readonly holder: GrantHolder;
  /** Takes over where a server's 401 says that its protected-resource metadata is. */
  discoverAt(resourceMetadataUrl: string | undefined, during: string): void;
  /** Whether the server is taken for one that asks nobody for authorization. */
  setAnonymous(anonymous: boolean): void;
  /** Whether the server wants to know who comes, though it may greet everybody. */
  readonly needsSignIn: boolean;
  /** There is no sign-in that works. */
  forgetSignIn(): void;
  /** Whether there is a grant, also one that a locked secret store holds back. */
  hasGrant(): boolean;
  /** A token that was not there before. */
  refreshedAccessToken(): Promise<AccessTokenOutcome>;
  /** Performs a request, and once more with another token when the server refuses the first. */
  withAuthRetry(request: AuthorizedRequest): Promise<AuthedOutcome>;
}

export interface AuthorizedRequest {
  readonly generation: number;
  readonly perform: (accessToken: string | undefined) => Promise<RpcOutcome>;
  /** How long a managed token must stay valid. */
  readonly minimumValidityMs?: number | undefined;
}

const NEEDS_RECONNECT = { kind: 'needs_reconnect', message: NEEDS_RECONNECT_MESSAGE } as const;

/** What a refused refresh makes of the connector. */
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
  /** The grant was renewed. */
  readonly onRotated: () => void;
  readonly log: Log;
}

export function createConnectorAccess(options: ConnectorAccessOptions): ConnectorAccess {
  const { connector, state, mcp, onRotated, log } = options;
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

  /** A keyring that is locked now opens later; one that is open and fails will not. */
  function isHeldBack(): boolean {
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

  /** Another connector at the same address has given it up, or somebody has removed the file. */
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
    const answer = await grants.refresh(holder);
    switch (answer.kind) {
      case 'refreshed':
        log(
          answer.stored
            ? 'refresh: rotated and persisted'
            : 'refresh: rotated, and held in memory until it can be persisted',
        );
        onRotated();
        return { kind: 'ok', accessToken: answer.credentials.accessToken };
      case 'missing':
      case 'superseded':
        return { kind: 'needs_reconnect' };
      case 'unavailable':
        if (state.status.kind !== 'unavailable') log(`refresh unavailable: ${answer.message}`);
        state.setUnavailable();
        return answer;
      default: {
        const { status, outcome } = REFUSED_REFRESHES[answer.kind];
        withdrawUntilSignIn(status);
        const done = answer.kind === 'client_refused' ? 'kept' : 'cleared';
        log(`refresh: ${answer.kind} — ${done} credentials (${answer.message})`);
        return outcome;
      }
    }
  }

  /** Another request may have met the same refusal, and renewed the token already. */
  async function replaceRefusedToken(refused: string): Promise<AccessTokenOutcome> {
    const current = await currentAccessToken();
    return current.kind === 'ok' && current.accessToken === refused
      ? refreshedAccessToken()
      : current;
  }

  /** The server wants credentials now, and there are none. */
  function recordAnonymousAuthRequired(): AuthedOutcome {
    if (anonymous) {
      anonymous = false;
      mcp.dropSession();
      withdrawUntilSignIn(NEEDS_RECONNECT);
      log('upstream: the anonymous server now answers 401 — needs a reconnect to authorize');
      try {
        enabledConnectorsStore.disable(storageKey);
      } catch (error) {
        // The next start asks the server again.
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
    hasGrant: () => grants.read(storageKey) !== undefined || isHeldBack(),
    refreshedAccessToken,
    async withAuthRetry({ generation, perform, minimumValidityMs }) {
      const first = await currentAccessToken(minimumValidityMs);
      if (first.kind !== 'ok') return first;
      const outcome = await perform(first.accessToken);
      if (outcome.kind !== 'unauthorized') return mapRawOutcome(outcome);
      // What the first 401 said is forgotten after a restart.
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
