import type { ConnectorCredentials } from '../credentials.ts';
import type { RefreshResult } from './client.ts';
import {
  type DiscoveredAuthorization,
  discoverAuthorizationServer,
  haveSameOrigin,
  mayRefreshGrantOf,
} from './discovery.ts';
import { describeFlowError, type OAuthFlow } from './flow.ts';
import { postToken, toCredentials } from './token-endpoint.ts';

/** Error codes of a server that no longer accepts the app as the client of the grant. */
const CLIENT_REFUSALS = ['invalid_client', 'unauthorized_client', 'invalid_grant'];

/** Refreshes a grant, but only at the server that has issued it. */
export async function runRefresh(
  flow: OAuthFlow,
  { clientId, refreshToken, revocation, foreignTokenEndpoint }: ConnectorCredentials,
): Promise<RefreshResult> {
  const { log } = flow;
  const unavailable = (message: string, detail = message): RefreshResult => {
    log(`refresh: unavailable (${detail})`);
    return { kind: 'unavailable', message };
  };

  let discovered: DiscoveredAuthorization;
  try {
    discovered = await discoverAuthorizationServer(flow);
  } catch (error) {
    const { code, message } = describeFlowError(error);
    return unavailable(message, `${code}: ${message}`);
  }
  if (revocation && !mayRefreshGrantOf(revocation.issuer, discovered)) {
    return unavailable('The authorization server is not the one that gave the grant');
  }

  const { tokenEndpoint } = discovered.metadata;
  if (foreignTokenEndpoint && !haveSameOrigin(foreignTokenEndpoint, tokenEndpoint)) {
    const message = 'The token endpoint is not on the server that gave the grant';
    log(`refresh: client_refused (${message})`);
    return { kind: 'client_refused', message };
  }

  const response = await postToken(flow, tokenEndpoint, {
    grant_type: 'refresh_token',
    client_id: clientId,
    refresh_token: refreshToken,
    resource: discovered.resource,
  });
  if (response.kind === 'error') {
    const { retryable, error = '', message } = response;
    if (retryable || !CLIENT_REFUSALS.includes(error)) return unavailable(message);
    log(`refresh: client_refused (${message})`);
    return { kind: 'client_refused', message };
  }
  if (response.kind === 'invalid_grant') {
    const { orvaneError, message } = response;
    if (orvaneError === 'grant_revoked' || orvaneError === 'scope_not_granted') {
      log(`refresh: ${orvaneError}`);
      return { kind: orvaneError, message };
    }
    log(`refresh: invalid_grant (${message})`);
    return { kind: 'invalid_grant', message };
  }
  const credentials = toCredentials(clientId, response, discovered);
  if (!credentials) {
    log('refresh: token response granted no refresh_token; treating as unavailable');
    return { kind: 'unavailable', message: 'The refresh response carried no refresh_token' };
  }
  log('refresh: rotated');
  return { kind: 'refreshed', credentials };
}
