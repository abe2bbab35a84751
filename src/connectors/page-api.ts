import { pagePush, pageRequest } from '../common/page-channel.ts';

/** Why the user's last attempt to connect has failed. */
export type ConnectFailure =
  | 'denied'
  | 'cancelled'
  | 'authorization_timeout'
  | 'not_granted'
  | 'unsupported_protocol'
  | 'unsupported_client_registration'
  | 'connect_timeout'
  | 'failed';

/** A connector as shown on the page. */
export interface ConnectorListEntry {
  readonly id: string;
  /** True if the user has added the connector. */
  readonly personal?: true;
  readonly name: string;
  readonly description?: string;
  readonly serviceKind: 'internal' | 'external';
  readonly status:
    | 'not_connected'
    | 'connecting'
    | 'connected'
    | 'unavailable'
    | 'needs_reconnect'
    | 'grant_revoked'
    | 'not_granted';
  /** The tools with the names that the agent uses. Empty unless the connector is connected. */
  readonly tools: readonly { readonly name: string; readonly description?: string }[];
  /** Always empty so far. */
  readonly capabilities: readonly never[];
  readonly lastError?: string;
  /** Milliseconds since 1970. */
  readonly lastErrorAt?: number;
  readonly connectFailure?: ConnectFailure;
  /** True if the agent cannot reach the tools of any connector. The same in all entries. */
  readonly bridgeHealthWarning: boolean;
  /** True while the app waits for the user to authorize it in the browser. */
  readonly signInInBrowser?: true;
  /** True if the grant could not be revoked yet after a disconnect. */
  readonly serverRevokePending?: true;
  /** The user's last choice, if it could not be saved and is lost when the app quits. */
  readonly preferenceNotSaved?: 'disconnect' | 'connect';
}

export interface PersonalConnectorInput {
  readonly name: string;
  readonly url: string;
  readonly timeoutSeconds: number;
}

type List = readonly ConnectorListEntry[];

/** All requests that change something return the whole new list. */
export const connectorRequests = {
  list: pageRequest<[], List>('connectors:list', 'main-window'),
  addPersonal: pageRequest<[input: PersonalConnectorInput], List>(
    'connectors:personal-add',
    'main-window',
    1,
  ),
  removePersonal: pageRequest<[id: string], List>('connectors:personal-remove', 'main-window', 1),
  /** Returns "damaged" if the file with the user's own connectors cannot be read. */
  personalStatus: pageRequest<[], 'ready' | 'damaged'>('connectors:personal-status', 'main-window'),
  /** Returns true if the list contains the workspace's connectors, not only the user's own. */
  directoryKnown: pageRequest<[], boolean>('connectors:directory-known', 'main-window'),
  refresh: pageRequest<[], List>('connectors:refresh', 'main-window'),
  connect: pageRequest<[id: string], List>('connectors:connect', 'main-window', 1),
  disconnect: pageRequest<[id: string], List>('connectors:disconnect', 'main-window', 1),
  reconnect: pageRequest<[id: string], List>('connectors:reconnect', 'main-window', 1),
  /** Lists the tools of an unavailable connector again, with the existing grant. */
  retry: pageRequest<[id: string], List>('connectors:retry', 'main-window', 1),
  cancel: pageRequest<[id: string], List>('connectors:cancel', 'main-window', 1),
} as const;

export const connectorsChanged = pagePush<[list: List]>('connectors:changed');
