import { type Environment, withoutTrailingSlashes } from '../../common/environment.ts';
import { nonEmptyText } from '../../common/records.ts';
import type { DiscoveredAuthorization } from './discovery.ts';
import { expectJsonObject, type OAuthFlow, OAuthFlowError } from './flow.ts';

/** The auth server for signing in to this app, and the app's client id there. */
export interface EnvironmentAuthorizationServer {
  readonly issuer: string;
  readonly clientId: string;
}

/** Identifies the app to authorization servers. It is a public client, without a secret. */
export interface OAuthIdentity {
  readonly environmentAuthorizationServer?: EnvironmentAuthorizationServer | undefined;
  /** URL of a document that describes the app. Servers that support it use it as the client id. */
  readonly clientIdMetadataDocumentUrl?: string | undefined;
}

export function connectorOAuthIdentity(environment: Environment): OAuthIdentity {
  const { auth, clientMetadataUrl } = environment;
  return {
    environmentAuthorizationServer: { issuer: auth.authOrigin, clientId: auth.clientId },
    clientIdMetadataDocumentUrl: clientMetadataUrl ?? undefined,
  };
}

/** Returns a warning for the log if the environment has two different client ids. */
export function connectorClientMismatch(environment: Environment): string | undefined {
  const { name, auth, connectorClient } = environment;
  if (connectorClient.clientId === auth.clientId) return undefined;
  const difference = `connectorClient.clientId differs from the sign-in clientId in environment ${name}`;
  return `connectors: stage=config code=connector_client_mismatch; ${difference}; the login token exchange uses the sign-in clientId`;
}

/** Error code for a server that accepts only clients it already knows. */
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

/** Chooses how to identify the app. Throws if the server offers no suitable way. */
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

/** Registers the app as a new client for a single grant, and returns the client id. */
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
      // The default is a web application, for which strict servers refuse a loopback redirect URI.
      application_type: 'native',
    }),
    redirects: 'none',
  });
  const what = 'the dynamic client registration response';
  const clientId = nonEmptyText(expectJsonObject(outcome, 'registration_failed', what).client_id);
  if (clientId) return clientId;
  throw new OAuthFlowError('registration_failed', 'The registration response carried no client_id');
}
