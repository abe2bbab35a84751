import type { ExchangeResult } from './client.ts';
import {
  type EnvironmentAuthorizationServer,
  isEnvironmentAuthorizationServer,
} from './client-identity.ts';
import { type DiscoveredAuthorization, discoverAuthorizationServer } from './discovery.ts';
import { describeFlowError, type OAuthFlow } from './flow.ts';
import { expiryOf, postToken } from './token-endpoint.ts';

const TOKEN_EXCHANGE_GRANT_TYPE = 'urn:ietf:params:oauth:grant-type:token-exchange';
const ACCESS_TOKEN_TYPE = 'urn:ietf:params:oauth:token-type:access_token';
const NOT_GRANTED_ORVANE_ERRORS = [
  'scope_not_granted',
  'organization_required',
  'organization_access_denied',
  'third_party_clients_disabled',
];

/**
 * Exchanges the user's sign-in token for a token of a service. Sends the sign-in token only to the
 * auth server that has issued it.
 */
export async function runLoginTokenExchange(
  flow: OAuthFlow,
  environment: EnvironmentAuthorizationServer | undefined,
  loginToken: string,
): Promise<ExchangeResult> {
  const { log } = flow;
  const failed = (stage: string, code: string, message: string): ExchangeResult => {
    log(`exchange: stage=${stage} result=failed code=${code}`);
    return { kind: 'failed', code, message };
  };
  if (!environment) {
    const message = 'This environment has no pre-registered client for its orvane-auth';
    return failed('identity', 'no_environment_authorization_server', message);
  }

  let discovered: DiscoveredAuthorization;
  try {
    discovered = await discoverAuthorizationServer(flow);
  } catch (error) {
    const { code, message, retryable } = describeFlowError(error);
    const kind = retryable ? 'unavailable' : 'failed';
    log(`exchange: stage=discovery result=${kind} code=${code} (${message})`);
    return { kind, code, message };
  }
  if (!isEnvironmentAuthorizationServer(discovered, environment)) {
    const message = "The service is not protected by this environment's orvane-auth";
    return failed('discovery', 'not_environment_authorization_server', message);
  }

  const response = await postToken(flow, discovered.metadata.tokenEndpoint, {
    grant_type: TOKEN_EXCHANGE_GRANT_TYPE,
    subject_token: loginToken,
    subject_token_type: ACCESS_TOKEN_TYPE,
    resource: discovered.resource,
    client_id: environment.clientId,
  });
  const noteToken = (result: string) => log(`exchange: stage=token result=${result}`);
  if (response.kind === 'ok') {
    const { accessToken, grantedScopes } = response;
    noteToken(`exchanged scopes=${grantedScopes?.length ?? 'unknown'}`);
    const accessTokenExpiresAt = expiryOf(response, Date.now());
    return { kind: 'exchanged', accessToken, accessTokenExpiresAt, grantedScopes };
  }

  const { orvaneError, message } = response;
  const error = response.kind === 'invalid_grant' ? response.kind : response.error;
  const retryable = response.kind === 'error' && response.retryable;
  const code = orvaneError ?? error ?? (retryable ? 'unavailable' : 'token_exchange_failed');
  if (orvaneError === 'subject_token_invalid') {
    noteToken('subject_token_invalid orvane_error=subject_token_invalid');
    return { kind: 'subject_token_invalid', message };
  }
  const reasons = `error=${error ?? 'none'} orvane_error=${orvaneError ?? 'none'}`;
  if (NOT_GRANTED_ORVANE_ERRORS.includes(orvaneError ?? '') || error === 'invalid_target') {
    noteToken(`not_granted ${reasons}`);
    return { kind: 'not_granted', code, message };
  }
  noteToken(`unavailable ${reasons} (${message})`);
  return { kind: 'unavailable', code, message };
}
