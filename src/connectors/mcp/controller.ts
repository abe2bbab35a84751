import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import type { BridgeTool, ConnectorsBridge, ToolCallResult } from '../../harness/index.ts';
import type { EnabledConnectorsStore } from '../enabled-connectors.ts';
import type { CredentialStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient } from '../oauth/client.ts';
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
 * The client of one remote MCP server: connects to it, publishes its tools and passes calls on. A newer
 * `connect`, `cancelConnect`, `disconnect`, `refreshTools`, `retryAccess`, `coldStart` or `retire` makes
 * the late results of all before it count for nothing, except a server's verdict on the grant.
 *
 * What a server answers is a status or a result. Only errors of the local files reject.
 */
export interface ConnectorController {
  readonly connectorId: string;
  /** For a controller that leaves the list: ends it without a word to anybody, and keeps its grant. */
  retire(): void;
  /** A second call while the first runs answers that one's result. */
  connect(): Promise<ControllerConnectResult>;
  /** A new session and a new list. True also when there was nothing to do; false when it failed. */
  refreshTools(): Promise<boolean>;
  /** Lists the tools when the connector is connected or unavailable. Publishes only what has changed. */
  pollTools(): Promise<void>;
  /** After the catalog has changed the connector's scopes. Answers as `refreshTools`. */
  renewTokenAndRelist(): Promise<boolean>;
  /** Tries a refused service of the workspace's own again; nothing for any other. */
  retryAccess(): Promise<void>;
  cancelConnect(): Promise<void>;
  /** `awaitServerRevoke`: also waits until the authorization server was asked once. */
  disconnect(options?: { readonly awaitServerRevoke?: boolean }): Promise<void>;
  /** As of now: a server's 401 may have changed it. */
  readonly oauthDiscovery: OAuthDiscovery;
  readonly status: ConnectorStatus;
  /** As last published. */
  readonly tools: readonly BridgeTool[];
  /** Brings the connector back as the last run left it. */
  coldStart(): Promise<void>;
  /** `name` as the bridge knows it. Answers every failure as a result with `isError`. */
  handleToolCall(
    name: string,
    values: Readonly<Record<string, unknown>>,
    signal?: AbortSignal,
  ): Promise<ToolCallResult>;
}

export type ConnectorStatus =
  /** With a reason when something other than the person has ended the connection. */
  | { readonly kind: 'not_connected'; readonly reason?: 'not_granted' | 'failed' }
  /** `inBrowser`: it is now the person's turn. */
  | { readonly kind: 'connecting'; readonly inBrowser?: true }
  | { readonly kind: 'connected' }
  /** Its tools stay published, and it is tried again. `since`: the latest failure. */
  | { readonly kind: 'unavailable'; readonly message: string; readonly since: number }
  /** The grant is gone. */
  | { readonly kind: 'needs_reconnect'; readonly message: string }
  /** By an administrator. */
  | { readonly kind: 'grant_revoked'; readonly message: string }
  /** A service of the workspace's own that has not been opened to this person. */
  | { readonly kind: 'not_granted' };

export type ControllerConnectResult =
  /** Without tools when they could not be listed for now. */
  | { readonly kind: 'connected'; readonly tools: readonly BridgeTool[] }
  /** With a code of `CONNECT_FAILURES` or `TERMINAL_AUTH_MESSAGES`, or the OAuth client's. */
  | { readonly kind: 'failed'; readonly code: string; readonly message: string }
  /** Or overtaken. */
  | { readonly kind: 'cancelled' }
  | { readonly kind: 'denied' }
  | { readonly kind: 'timeout' };

export interface ConnectorControllerOptions {
  /** Also the beginning of its tools' names. */
  readonly connectorId: string;
  /** Files everything that is stored about the connector. */
  readonly storageKey: string;
  /** As what the app presents itself to the servers. */
  readonly clientName: string;
  readonly mcpEndpointUrl: string;
  readonly resourceMetadataUrl: string;
  readonly preferredAuthorizationServer?: string | undefined;
  readonly locale?: (() => Language) | undefined;
  /** The person may have to unlock it before a grant is asked for, or given back. */
  readonly secretStore: Pick<CredentialStore, 'isEncryptionAvailable' | 'unlock'>;
  readonly grants: ConnectorGrants;
  readonly oauthClient: Pick<ConnectorOAuthClient, 'connect' | 'cancelConnect'>;
  readonly enabledConnectorsStore: EnabledConnectorsStore;
  readonly tokenRevoker: Pick<TokenRevoker, 'revoke'>;
  /** For a service of the workspace's own, and for no other. */
  readonly managedAccess?:
    | {
        readonly tokens: ManagedTokenSource;
        /** How long a token must stay valid at a poll. */
        readonly pollIntervalMs: number;
        /** Whether the person chose on this device to stay disconnected. */
        readonly userDisconnected: () => boolean;
      }
    | undefined;
  /** Gets the connector's whole list whenever that has changed. */
  readonly bridge: Pick<ConnectorsBridge, 'setTools'>;
  /**
   * For requests to the MCP server. Absent: the app's own, without a proxy. One that adds a signal of its
   * own to each request can end them all when the app quits.
   */
  readonly request?: SendHttpRequest | undefined;
  /** Absent: a minute. */
  readonly requestTimeoutMs?: number | undefined;
  /** Absent: 15 seconds. */
  readonly connectTimeoutMs?: number | undefined;
  readonly now?: () => number;
  readonly log: Log;
  /** Called after every change of the status, also to an equal one. */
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
    onRotated: () => lists.scheduleToolsListAfterRefresh(),
    log,
  });
  const lists = createToolLists({ connector: options, state, access, mcp, log });
  const flows = createConnectFlows({ connector: options, state, access, mcp, lists, log });

  /** Settles when the authorization server was asked once. */
  async function requestTokenRevoke(): Promise<void> {
    // Forgotten unread, it would stay alive at its server.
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

  /** Everything that would bring the connector back. Throws the files' errors. */
  function forget(): void {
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
        forget();
      } finally {
        // Whatever is left in a file, the person has ended the connection.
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
