import { type Environment, withoutTrailingSlashes } from '../../common/environment.ts';
import { nonEmptyText } from '../../common/records.ts';
import type { DiscoveredAuthorization } from './discovery.ts';
import { expectJsonObject, type OAuthFlow, OAuthFlowError } from './flow.ts';

/** The auth server that the person has signed in at, and what the app is called there. */
export interface EnvironmentAuthorizationServer {
  readonly issuer: string;
  readonly clientId: string;
}

/** As what the app presents itself to an authorization server. It has no secret there. */
export interface OAuthIdentity {
  readonly environmentAuthorizationServer?: EnvironmentAuthorizationServer | undefined;
  /** Where the app describes itself; servers that read it take the address for a client id. */
  readonly clientIdMetadataDocumentUrl?: string | undefined;
}

export function connectorOAuthIdentity(environment: Environment): OAuthIdentity {
  const { auth, clientMetadataUrl } = environment;
  return {
    environmentAuthorizationServer: { issuer: auth.authOrigin, clientId: auth.clientId },
    clientIdMetadataDocumentUrl: clientMetadataUrl ?? undefined,
  };
}

/** A line for the log when the environment's two client ids differ: the sign-in's is the one in use. */
export function connectorClientMismatch(environment: Environment): string | undefined {
  const { name, auth, connectorClient } = environment;
  if (connectorClient.clientId === auth.clientId) return undefined;
  const difference = `connectorClient.clientId differs from the sign-in clientId in environment ${name}`;
  return `connectors: stage=config code=connector_client_mismatch; ${difference}; the login token exchange uses the sign-in clientId`;
}

/** Why a server that takes no unknown apps cannot be connected. */
export const UNSUPPORTED_CLIENT_REGISTRATION = 'unsupported_client_registration';

export type ClientIdentity =
  | { readonly kind: 'cimd'; readonly clientId: string }
  | { readonly kind: 'dcr'; readonly registrationEndpoint: string };

export function isEnvironmentAuthorizationServer(
  { authorizationServer, metadata }: DiscoveredAuthorization,
  environment: EnvironmentAuthorizationServer | undefined,
): boolean {
  if (!environment || !metadata.issuer) return false;
  const issuer = withoutTrailingSlashes(environment.issuer);
  return [authorizationServer, metadata.issuer].every(
    (address) => withoutTrailingSlashes(address) === issuer,
  );
}

/** Throws for a server that the browser cannot authorize the app at. */
export function selectClientIdentity(
  discovered: DiscoveredAuthorization,
  identity: OAuthIdentity,
): ClientIdentity {
  const { clientIdMetadataDocumentSupported, registrationEndpoint } = discovered.metadata;
  if (isEnvironmentAuthorizationServer(discovered, identity.environmentAuthorizationServer)) {
    throw new OAuthFlowError(
      'managed_access_only',
      "This environment's orvane-auth protects the service: it is reached by login token exchange, not the browser",
    );
  }
  if (clientIdMetadataDocumentSupported && identity.clientIdMetadataDocumentUrl) {
    return { kind: 'cimd', clientId: identity.clientIdMetadataDocumentUrl };
  }
  if (registrationEndpoint) return { kind: 'dcr', registrationEndpoint };
  throw new OAuthFlowError(
    UNSUPPORTED_CLIENT_REGISTRATION,
    'The authorization server supports neither a client id metadata document nor dynamic client registration',
  );
}

/** Answers a new client id, for this one grant. */
export async function registerClient(
  { send }: OAuthFlow,
  registrationEndpoint: string,
  client: { readonly name: string; readonly redirectUri: string },
): Promise<string> {
  const localhost = new URL(client.redirectUri);
  localhost.hostname = 'localhost';
  const outcome = await send('oauth.registration', {
    url: registrationEndpoint,
    method: 'POST',
    headers: { accept: 'application/json', 'content-type': 'application/json' },
    body: JSON.stringify({
      client_name: client.name,
      redirect_uris: [client.redirectUri, localhost.href],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      // Else it counts as a web site, and strict servers take no address on this computer from one.
      application_type: 'native',
    }),
    redirects: 'none',
  });
  const what = 'the dynamic client registration response';
  const clientId = nonEmptyText(expectJsonObject(outcome, 'registration_failed', what).client_id);
  if (clientId) return clientId;
  throw new OAuthFlowError('registration_failed', 'The registration response carried no client_id');
}
