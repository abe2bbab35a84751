import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { BridgeTool, ConnectorsBridge, ToolCallResult } from '../../harness/index.ts';
import type { EnabledConnectorsStore } from '../enabled-connectors.ts';
import type { CredentialStore } from '../encrypted-records.ts';
import type { ConnectorOAuthClient } from '../oauth/client.ts';
import type { OAuthDiscovery } from '../oauth/discovery.ts';
import type { ConnectorGrants } from '../oauth/grants.ts';
import type { ManagedTokenSource } from '../oauth/managed-token-source.ts';
import type { TokenRevoker } from '../oauth/token-revoker.ts';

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
  handleToolCall(name: string, values: Readonly<Record<string, unknown>>): Promise<ToolCallResult>;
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
  /** The codes of the controller are in `CONNECT_FAILURES`; others are the OAuth client's. */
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
  readonly locale?: Language | undefined;
  /** Asked whether a grant could be stored, before anything is sent; the person may have to unlock it. */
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
