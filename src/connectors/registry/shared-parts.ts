import { signedInUserId } from '../../account/index.ts';
import { type SendHttpRequest, sendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { createDisconnectPreferencesStore } from '../disconnect-preferences.ts';
import { createEnabledConnectorsStore } from '../enabled-connectors.ts';
import { createCredentialStore, createPendingTokenRevokeStore } from '../encrypted-records.ts';
import { migrateLegacyLogicalAgentState } from '../legacy-state.ts';
import { type ConnectorController, createConnectorController } from '../mcp/controller.ts';
import { CONNECT_PHASE_TIMEOUT_MS } from '../mcp/exchange.ts';
import { createConnectorOAuthClient } from '../oauth/client.ts';
import { connectorClientMismatch, connectorOAuthIdentity } from '../oauth/client-identity.ts';
import { confirmSignIn } from '../oauth/confirm-sign-in.ts';
import { defaultDiscovery } from '../oauth/discovery.ts';
import { createConnectorGrants } from '../oauth/grants.ts';
import { createInternalCredentialMigration } from '../oauth/internal-credential-migration.ts';
import { createManagedTokenSource } from '../oauth/managed-token-source.ts';
import { offerSignInLink } from '../oauth/sign-in-link.ts';
import { createTokenRevoker } from '../oauth/token-revoker.ts';
import type { ControllerEvents } from './active-connectors.ts';
import { type ConnectorDescriptor, usesManagedAccess } from './descriptor.ts';
import { createDisconnectChoices } from './disconnect-choices.ts';
import type { ConnectorRegistryOptions } from './registry.ts';

export type SharedParts = ReturnType<typeof createSharedParts>;

/** Name by which the servers know this app. */
const CLIENT_NAME = 'Orvane AI connectors panel';

/** Creates what all connectors share, such as the stores and the OAuth client. */
export function createSharedParts(
  options: ConnectorRegistryOptions & {
    readonly log: Log;
    readonly pollIntervalMs: number;
    /** Called when a connector's pending revocation may have changed. */
    readonly onRevocation: () => void;
  },
) {
  const { userData, secretStore, session, environment, log, pollIntervalMs } = options;
  const serversEnd = new AbortController();
  const tokensEnd = new AbortController();
  const request = requestUntil(serversEnd.signal);
  const requestToken = requestUntil(tokensEnd.signal);

  const credentials = createCredentialStore(userData, secretStore);
  const enabledConnectors = createEnabledConnectorsStore(userData);
  migrateLegacyLogicalAgentState(userData, enabledConnectors, log);
  const mismatch = connectorClientMismatch(environment);
  if (mismatch) log(mismatch);

  const oauthClient = createConnectorOAuthClient({
    openExternal: options.openExternal,
    onUnopened: (url) => void offerSignInLink(url, { ...options, log }),
    onAuthorized: options.raiseWindow,
    productName: environment.identity.productName,
    requestTimeoutMs: CONNECT_PHASE_TIMEOUT_MS,
    identity: connectorOAuthIdentity(environment),
    // When the app quits, only requests without tokens in their response are aborted at once.
    request: (url, init) => (init.method === 'GET' ? request : requestToken)(url, init),
    log,
  });
  const tokenRevoker = createTokenRevoker({
    store: createPendingTokenRevokeStore(userData, secretStore),
    revokeToken: oauthClient.revoke,
    getSignedInUserId: () => signedInUserId(session),
    onChanged: options.onRevocation,
    log: (line) => log(`[revoke] ${line}`),
  });
  const grants = createConnectorGrants({ store: credentials, oauthClient, tokenRevoker });
  const migration = createInternalCredentialMigration({
    grants,
    secretStore: credentials,
    revokeToken: oauthClient.revoke,
    log,
  });
  const disconnectChoices = createDisconnectChoices(
    createDisconnectPreferencesStore(userData, log),
    log,
  );
  /** Storage keys of the services that have given a token in this run of the app. */
  const exchanged = new Set<string>();

  function createController(
    connector: ConnectorDescriptor,
    { setTools, onChanged }: ControllerEvents,
  ): ConnectorController {
    const { id, mcpUrl, storageKey, requestTimeoutMs, personal } = connector;
    const { host } = new URL(mcpUrl);
    const connectorLog: Log = (line) => log(`[connector=${JSON.stringify(id)}] ${line}`);
    return createConnectorController({
      connectorId: id,
      storageKey,
      clientName: CLIENT_NAME,
      mcpEndpointUrl: mcpUrl,
      resourceMetadataUrl: defaultDiscovery(mcpUrl).resourceMetadataUrl,
      locale: options.locale,
      // The workspace vouches for the services in its catalog.
      confirmSignIn: personal ? () => confirmSignIn(host, options) : undefined,
      secretStore: credentials,
      grants,
      oauthClient,
      enabledConnectorsStore: enabledConnectors,
      tokenRevoker,
      managedAccess: usesManagedAccess(connector)
        ? {
            tokens: createManagedTokenSource({
              exchange: oauthClient.exchangeLoginToken,
              getLoginToken: session.getAccessToken,
              refreshLoginToken: session.refreshAccessToken,
              history: {
                succeeded: () => exchanged.has(storageKey),
                record: () => void exchanged.add(storageKey),
              },
              log: connectorLog,
            }),
            pollIntervalMs,
            userDisconnected: () => disconnectChoices.isDisconnected(storageKey),
          }
        : undefined,
      bridge: { setTools },
      request,
      requestTimeoutMs,
      log: connectorLog,
      onChanged,
    });
  }

  return Object.freeze({
    credentials,
    grants,
    enabledConnectors,
    tokenRevoker,
    migration,
    disconnectChoices,
    showSignIn: oauthClient.showAgain,
    /** Sends requests to the connectors' servers and for the workspace's catalog. */
    request,
    createController,
    /** Aborts all requests, except those that fetch tokens. */
    endRequests: () => serversEnd.abort(),
    /** Aborts the requests that fetch tokens. A grant that is being refreshed is then lost. */
    endTokenRequests: () => tokensEnd.abort(),
  });
}

function requestUntil(end: AbortSignal): SendHttpRequest {
  return (url, request) =>
    sendHttpRequest(url, { ...request, signal: AbortSignal.any([request.signal, end]) });
}
