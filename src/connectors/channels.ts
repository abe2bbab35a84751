import { pagePush, pageRequest } from '../common/page-channel.ts';

/** Why the person's last attempt to connect has left a connector not connected. */
export type ConnectFailure =
  | 'denied'
  | 'cancelled'
  | 'authorization_timeout'
  | 'not_granted'
  | 'unsupported_protocol'
  | 'unsupported_client_registration'
  | 'connect_timeout'
  | 'failed';

/** One connector, as the page draws it. What does not apply is absent. */
export interface ConnectorListEntry {
  readonly id: string;
  /** The person has added it. */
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
  /** While it is connected, under the names that the agent knows them by. */
  readonly tools: readonly { readonly name: string; readonly description?: string }[];
  /** None has any yet. */
  readonly capabilities: readonly never[];
  readonly lastError?: string;
  /** In milliseconds since 1970. */
  readonly lastErrorAt?: number;
  readonly connectFailure?: ConnectFailure;
  /** The agent cannot reach any connector's tools now; the same in every entry. */
  readonly bridgeHealthWarning: boolean;
  /** It is the person's turn, in the browser. */
  readonly signInInBrowser?: true;
  /** It was disconnected, and its server could not be told so yet. */
  readonly serverRevokePending?: true;
  /** The person's last choice holds only until the app quits. */
  readonly preferenceNotSaved?: 'disconnect' | 'connect';
}

export interface PersonalConnectorInput {
  readonly name: string;
  readonly url: string;
  readonly timeoutSeconds: number;
}

type List = readonly ConnectorListEntry[];

/** Whatever changes something answers the whole list. */
export const connectorRequests = {
  list: pageRequest<[], List>('connectors:list', 'main-window'),
  addPersonal: pageRequest<[input: PersonalConnectorInput], List>(
    'connectors:personal-add',
    'main-window',
    1,
  ),
  removePersonal: pageRequest<[id: string], List>('connectors:personal-remove', 'main-window', 1),
  /** "damaged": the person's own connectors cannot be read. */
  personalStatus: pageRequest<[], 'ready' | 'damaged'>('connectors:personal-status', 'main-window'),
  /** Whether the list holds what the workspace offers, and not only the person's own. */
  directoryKnown: pageRequest<[], boolean>('connectors:directory-known', 'main-window'),
  refresh: pageRequest<[], List>('connectors:refresh', 'main-window'),
  connect: pageRequest<[id: string], List>('connectors:connect', 'main-window', 1),
  disconnect: pageRequest<[id: string], List>('connectors:disconnect', 'main-window', 1),
  reconnect: pageRequest<[id: string], List>('connectors:reconnect', 'main-window', 1),
  /** Asks an unavailable connector again, with the grant that there is. */
  retry: pageRequest<[id: string], List>('connectors:retry', 'main-window', 1),
  cancel: pageRequest<[id: string], List>('connectors:cancel', 'main-window', 1),
} as const;

export const connectorsChanged = pagePush<[list: List]>('connectors:changed');
