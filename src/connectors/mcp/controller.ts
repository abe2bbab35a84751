import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import type { BridgeTool, ConnectorsBridge, ToolCallResult } from '../../harness/index.ts';
import type { EnabledConnectorsStore } from '../enabled-connectors.ts';
import type { CredentialStore } from '../encrypted-records.ts';
import type { ConnectOptions, ConnectorOAuthClient } from '../oauth/client.ts';
import type { OAuthDiscovery } from '../oauth/discovery.ts';
import type { ConnectorGrants } from '../oauth/grants.ts';
import type { ManagedTokenSource } from '../oauth/managed-token-source.ts';
import type { TokenRevoker } from '../oauth/token-revoker.ts';
import { createMcpClient } from './client.ts';
import { createConnectFlows } from './connect.ts';
import { createConnectorAccess } from './connector-access.ts';
import { createConnectorState } from './connector-state.ts';
import { describeAuthedFailure, toolCallText } from './outcomes.ts';
import { createToolLists } from './tool-lists.ts';
import { failedToolCall, toToolCallResult, upstreamName } from './tools.ts';

/**
 * Connects to one remote MCP server, publishes its tools, and forwards tool calls. `connect`,
 * `cancelConnect`, `disconnect`, `refreshTools`, `retryAccess`, `coldStart` and `retire` make the
 * results of earlier operations stale, except a server's decision about the grant.
 *
 * A server's failure becomes a status or a result. The methods reject only if a local file cannot
 * be read or written.
 */
export interface ConnectorController {
  readonly connectorId: string;
  /**
   * Ends the controller without any notification, and keeps the grant. Call when its connector has
   * left the list.
   */
  retire(): void;
  /** Connects to the server. Concurrent calls share one result. */
  connect(): Promise<ControllerConnectResult>;
  /** Lists the tools in a new session. Returns false if that fails, and true if not connected. */
  refreshTools(): Promise<boolean>;
  /** Lists the tools unless the connector is disconnected. Publishes them if they have changed. */
  pollTools(): Promise<void>;
  /** Call after the connector's OAuth scopes have changed. Returns the same as `refreshTools`. */
  renewTokenAndRelist(): Promise<boolean>;
  /** Tries to connect again to a service of the workspace that the user had no access to. */
  retryAccess(): Promise<void>;
  cancelConnect(): Promise<void>;
  /** With `awaitServerRevoke`, waits for the first request to revoke the grant. */
  disconnect(options?: { readonly awaitServerRevoke?: boolean }): Promise<void>;
  /** The current discovery settings, which a 401 response can change. */
  readonly oauthDiscovery: OAuthDiscovery;
  readonly status: ConnectorStatus;
  /** The tools that were last published. */
  readonly tools: readonly BridgeTool[];
  /** Restores the connection from the previous run of the app. */
  coldStart(): Promise<void>;
  /** Calls a tool by its published name. A failure becomes a result with `isError`. */
  handleToolCall(
    name: string,
    values: Readonly<Record<string, unknown>>,
    signal?: AbortSignal,
  ): Promise<ToolCallResult>;
}

export type ConnectorStatus =
  /** `reason` is set if the connection was not ended by the user. */
  | { readonly kind: 'not_connected'; readonly reason?: 'not_granted' | 'failed' }
  /** `inBrowser` is true while the app waits for the user to authorize it in the browser. */
  | { readonly kind: 'connecting'; readonly inBrowser?: true }
  | { readonly kind: 'connected' }
  /** Temporary: the tools stay published. `since` is the time of the latest failure. */
  | { readonly kind: 'unavailable'; readonly message: string; readonly since: number }
  /**
   * The user must sign in again, because the server no longer accepts the grant or the grant is
   * missing.
   */
  | { readonly kind: 'needs_reconnect'; readonly message: string }
  /** An administrator has revoked the grant. */
  | { readonly kind: 'grant_revoked'; readonly message: string }
  /** The user has no access to this service of the workspace. */
  | { readonly kind: 'not_granted' };

export type ControllerConnectResult =
  /** `tools` is empty if they could not be listed yet. */
  | { readonly kind: 'connected'; readonly tools: readonly BridgeTool[] }
  /** `code` comes from `CONNECT_FAILURES`, `TERMINAL_AUTH_MESSAGES` or the OAuth client. */
  | { readonly kind: 'failed'; readonly code: string; readonly message: string }
  /** The user has cancelled, or a newer operation has made this one stale. */
  | { readonly kind: 'cancelled' }
  | { readonly kind: 'denied' }
  | { readonly kind: 'timeout' };

export interface ConnectorControllerOptions extends Pick<ConnectOptions, 'confirmSignIn'> {
  /** Id of the connector, and prefix of its tools' names. */
  readonly connectorId: string;
  /** Key for everything that is stored about the connector. */
  readonly storageKey: string;
  /** Name by which the servers know this app. */
  readonly clientName: string;
  readonly mcpEndpointUrl: string;
  readonly resourceMetadataUrl: string;
  readonly preferredAuthorizationServer?: string | undefined;
  readonly locale?: (() => Language) | undefined;
  /** Unlocked before a grant is requested or revoked, which may ask the user. */
  readonly secretStore: Pick<CredentialStore, 'isEncryptionAvailable' | 'unlock'>;
  readonly grants: ConnectorGrants;
  readonly oauthClient: Pick<ConnectorOAuthClient, 'connect' | 'cancelConnect'>;
  readonly enabledConnectorsStore: EnabledConnectorsStore;
  readonly tokenRevoker: Pick<TokenRevoker, 'revoke'>;
  /** Set only for services of the workspace, which accept the user's sign-in to this app. */
  readonly managedAccess?:
    | {
        readonly tokens: ManagedTokenSource;
        /** Remaining lifetime that a token must have when the tools are polled. */
        readonly pollIntervalMs: number;
        /** Returns true if the user has disconnected the service on this computer. */
        readonly userDisconnected: () => boolean;
      }
    | undefined;
  /** Receives all tools of the connector whenever they have changed. */
  readonly bridge: Pick<ConnectorsBridge, 'setTools'>;
  /** Sends requests to the MCP server. Default: `sendHttpRequest`. */
  readonly request?: SendHttpRequest | undefined;
  /** Default: one minute. */
  readonly requestTimeoutMs?: number | undefined;
  /** Timeout for "initialize" requests. Default: 15 seconds. */
  readonly connectTimeoutMs?: number | undefined;
  readonly now?: () => number;
  readonly log: Log;
  /** Called whenever the status was set, even if it is the same as before. */
  readonly onChanged: () => void;
}

export function createConnectorController(
  options: ConnectorControllerOptions,
): ConnectorController {
  const { connectorId, storageKey, grants, oauthClient, enabledConnectorsStore, managedAccess } =
    options;
  const log: Log = (line) => options.log(redact(line));
  const state = createConnectorState({ ...options, log });
  const mcp = createMcpClient({ ...options, log });
  const access = createConnectorAccess({
    connector: options,
    state,
    mcp,
    onRefreshed: () => lists.scheduleToolsListAfterRefresh(),
    log,
  });
  const lists = createToolLists({ connector: options, state, access, mcp, log });
  const flows = createConnectFlows({ connector: options, state, access, mcp, lists, log });

  /** Resolves after the first request to revoke the grant. */
  async function requestTokenRevoke(): Promise<void> {
    // A grant that is deleted without being read cannot be revoked.
    if (grants.keys().includes(storageKey)) options.secretStore.unlock();
    const credentials = grants.read(storageKey);
    if (!credentials) {
      if (access.hasGrant()) {
        log('disconnect: token revoke skipped — stage=read-credentials code=read_failed');
      }
      return;
    }
    const { discovery } = access.holder;
    const request = { connectorId, connectorKey: storageKey, credentials, discovery };
    log(`disconnect: token revoke ${await options.tokenRevoker.revoke(request)}`);
  }

  /** Deletes everything that would restore the connection at the next start. */
  function deleteStoredConnection(): void {
    try {
      grants.clear(storageKey);
    } finally {
      enabledConnectorsStore.disable(storageKey);
    }
  }

  return Object.freeze<ConnectorController>({
    connectorId,
    retire() {
      state.retire();
      managedAccess?.tokens.clear();
      void oauthClient.cancelConnect(storageKey);
    },
    ...flows,
    refreshTools: lists.refreshTools,
    pollTools: lists.pollTools,
    renewTokenAndRelist: lists.renewTokenAndRelist,
    async disconnect({ awaitServerRevoke = false } = {}) {
      state.raiseGeneration();
      if (managedAccess) {
        managedAccess.tokens.clear();
        mcp.dropSession();
        state.withdraw({ kind: 'not_connected' });
        log('disconnected (the exchanged token is dropped; nothing to revoke)');
        return;
      }
      const cancelled = oauthClient.cancelConnect(storageKey);
      const revoked = requestTokenRevoke();
      try {
        deleteStoredConnection();
      } finally {
        // The user has ended the connection, even if a file could not be changed.
        access.setAnonymous(false);
        mcp.dropSession();
        state.withdraw({ kind: 'not_connected' });
        log('disconnected');
      }
      await cancelled;
      if (awaitServerRevoke) await revoked;
    },
    get oauthDiscovery() {
      return access.holder.discovery;
    },
    get status() {
      return state.status;
    },
    get tools() {
      return state.tools;
    },
    async coldStart() {
      if (managedAccess?.userDisconnected()) {
        log('cold start: disconnected by the user on this device; not exchanging');
        return state.set({ kind: 'not_connected' });
      }
      if (managedAccess) {
        await flows.connect();
        return;
      }
      const hasGrant = access.hasGrant();
      if (!hasGrant && !enabledConnectorsStore.isEnabled(storageKey)) {
        return state.set({ kind: 'not_connected' });
      }
      const generation = state.raiseGeneration();
      state.set({ kind: 'connected' });
      log('cold start: optimistic connected; refreshing in the background');
      if (!hasGrant) {
        access.setAnonymous(true);
        return lists.coldStartToolsList(generation);
      }
      const token = await access.refreshedAccessToken();
      if (token.kind === 'ok') return lists.coldStartToolsList(generation);
      if (token.kind === 'unavailable') {
        state.recordUnavailable(generation, `cold start refresh: ${token.message}`);
      }
    },
    async handleToolCall(name, values, signal) {
      const { generation } = state;
      const params = { name: upstreamName(connectorId, name), arguments: values };
      const outcome = await access.withAuthRetry({
        generation,
        perform: (accessToken) => mcp.sessionCall('tools/call', params, accessToken, signal),
      });
      if (outcome.kind === 'ok') {
        state.recordToolCallSuccess(generation);
        return toToolCallResult(outcome.result);
      }
      if (outcome.kind === 'unavailable' && state.status.kind === 'connected') {
        state.recordUnavailable(generation, describeAuthedFailure(outcome));
      }
      return failedToolCall(toolCallText(outcome));
    },
  });
}
