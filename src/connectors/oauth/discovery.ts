import { withoutTrailingSlashes } from '../../common/environment.ts';
import { isSecureAddress } from '../../common/page-address.ts';
import { isText, nonEmptyText } from '../../common/records.ts';
import type { RevocationTarget } from '../credentials.ts';
import { expectJsonObject, type OAuthFlow, OAuthFlowError } from './flow.ts';

/** Where to look for a connector's authorization server. */
export interface OAuthDiscovery {
  /** The connector's MCP endpoint. */
  readonly resource: string;
  /**
   * URL of the protected-resource metadata: the well-known URL, unless a 401 response has named
   * another. Must have the same origin as the endpoint.
   */
  readonly resourceMetadataUrl: string;
  /** Which server to use if the metadata lists several. Default: the first. */
  readonly preferredAuthorizationServer?: string | undefined;
}

/** Returns the settings for a server that has not named the URL of its metadata. */
export function defaultDiscovery(mcpUrl: string): OAuthDiscovery {
  const { origin, pathname } = new URL(mcpUrl);
  const path = pathname === '/' ? '' : pathname;
  return {
    resource: mcpUrl,
    resourceMetadataUrl: `${origin}/.well-known/oauth-protected-resource${path}`,
  };
}

export interface DiscoveredAuthorization {
  /** As declared by the server. It may include more than the connector's endpoint. */
  readonly resource: string;
  /** Scopes for this resource. The authorization server may support many more. */
  readonly resourceScopes: readonly string[];
  /** URL as listed in the metadata. */
  readonly authorizationServer: string;
  readonly metadata: AuthorizationServerMetadata;
}

export interface AuthorizationServerMetadata {
  readonly issuer?: string | undefined;
  readonly authorizationEndpoint: string;
  readonly tokenEndpoint: string;
  readonly revocationEndpoint?: string | undefined;
  readonly registrationEndpoint?: string | undefined;
  readonly scopesSupported: readonly string[];
  readonly codeChallengeMethodsSupported?: readonly string[] | undefined;
  readonly clientIdMetadataDocumentSupported: boolean;
  readonly issParameterSupported: boolean;
}

const RESOURCE_METADATA = 'the protected-resource metadata';
const SERVER_METADATA = 'the authorization-server metadata';

/**
 * Fetches the metadata of the MCP server, then that of its authorization server. Not cached,
 * because a server can change its authorization server. Throws an `OAuthFlowError`.
 */
export async function discoverAuthorizationServer(
  flow: OAuthFlow,
): Promise<DiscoveredAuthorization> {
  const { authorizationServers, ...protectedResource } = await fetchProtectedResourceMetadata(flow);
  const authorizationServer = pickAuthorizationServer(flow.discovery, authorizationServers);
  assertSecureEndpoint(authorizationServer, 'authorization server');
  const metadata = await fetchAuthorizationServerMetadata(flow, authorizationServer);
  return { ...protectedResource, authorizationServer, metadata };
}

async function fetchProtectedResourceMetadata({ send, discovery }: OAuthFlow) {
  const { resource: endpoint, resourceMetadataUrl } = discovery;
  if (!haveSameOrigin(resourceMetadataUrl, endpoint)) {
    throw new OAuthFlowError(
      'resource_metadata_cross_origin',
      "The protected-resource metadata is not served from the MCP server's own origin",
    );
  }
  const document = expectJsonObject(
    await send('oauth.prm', metadataRequest(resourceMetadataUrl)),
    'discovery_failed',
    RESOURCE_METADATA,
  );
  const resource = nonEmptyText(document.resource);
  if (!resource) throw discoveryFailed('The protected-resource metadata carried no resource');
  if (!resourceMatches(resource, endpoint)) {
    throw new OAuthFlowError(
      'resource_mismatch',
      'The protected-resource metadata names a different resource than this MCP server',
    );
  }
  return {
    resource,
    resourceScopes: texts(document.scopes_supported) ?? [],
    authorizationServers: texts(document.authorization_servers) ?? [],
  };
}

function pickAuthorizationServer(
  { preferredAuthorizationServer: preferred }: OAuthDiscovery,
  listed: readonly string[],
): string {
  const [first] = listed;
  if (first === undefined) {
    throw discoveryFailed('The protected-resource metadata listed no authorization_servers');
  }
  if (preferred === undefined || listed.includes(preferred)) return preferred ?? first;
  throw discoveryFailed(
    `The protected-resource metadata did not offer the preferred authorization server (${preferred})`,
  );
}

async function fetchAuthorizationServerMetadata(
  { send }: OAuthFlow,
  server: string,
): Promise<AuthorizationServerMetadata> {
  const url = `${withoutTrailingSlashes(server)}/.well-known/oauth-authorization-server`;
  const document = expectJsonObject(
    await send('oauth.as-metadata', metadataRequest(url)),
    'discovery_failed',
    SERVER_METADATA,
  );
  const authorizationEndpoint = nonEmptyText(document.authorization_endpoint);
  const tokenEndpoint = nonEmptyText(document.token_endpoint);
  if (!authorizationEndpoint || !tokenEndpoint) {
    throw discoveryFailed('The authorization-server metadata was missing a required endpoint');
  }
  const issuer = nonEmptyText(document.issuer);
  const revocationEndpoint = nonEmptyText(document.revocation_endpoint);
  const registrationEndpoint = nonEmptyText(document.registration_endpoint);
  assertSecureEndpoint(authorizationEndpoint, 'authorization endpoint');
  assertSecureEndpoint(tokenEndpoint, 'token endpoint');
  if (revocationEndpoint) assertSecureEndpoint(revocationEndpoint, 'revocation endpoint');
  if (registrationEndpoint) assertSecureEndpoint(registrationEndpoint, 'registration endpoint');
  // Many servers return the metadata of the identity provider that they use.
  if (issuer && !vouchesForIssuer(issuer, server, tokenEndpoint)) {
    throw discoveryFailed('The authorization-server metadata names an issuer on another origin');
  }
  // The revocation endpoint gets refresh tokens. A hostile server could name its own here, and
  // the endpoints of an honest server for everything else.
  const mayRevoke =
    haveSameOrigin(revocationEndpoint, tokenEndpoint) || haveSameOrigin(server, tokenEndpoint);
  return {
    issuer,
    authorizationEndpoint,
    tokenEndpoint,
    revocationEndpoint: mayRevoke ? revocationEndpoint : undefined,
    registrationEndpoint,
    scopesSupported: texts(document.scopes_supported) ?? [],
    codeChallengeMethodsSupported: texts(document.code_challenge_methods_supported),
    clientIdMetadataDocumentSupported: document.client_id_metadata_document_supported === true,
    issParameterSupported: document.authorization_response_iss_parameter_supported === true,
  };
}

/** Returns what is stored with a grant, to revoke it later without discovery. */
export function revocationTarget(discovered: DiscoveredAuthorization): RevocationTarget {
  const { authorizationServer, metadata } = discovered;
  return {
    issuer: metadata.issuer ?? authorizationServer,
    revocationEndpoint: metadata.revocationEndpoint ?? null,
  };
}

/**
 * Returns true if a refresh token of this issuer may be sent to the discovered server. The metadata
 * may have changed since the grant, and another server must not get the token.
 */
export function mayRefreshGrantOf(issuer: string, discovered: DiscoveredAuthorization): boolean {
  const { authorizationServer, metadata } = discovered;
  return (
    revocationTarget(discovered).issuer === issuer ||
    vouchesForIssuer(issuer, authorizationServer, metadata.tokenEndpoint)
  );
}

/**
 * Returns the token endpoint if its origin is not that of the issuer. A hostile issuer could name an
 * honest server's endpoint for the sign-in, and later its own to get the refresh token.
 */
export function foreignTokenEndpoint(discovered: DiscoveredAuthorization): string | undefined {
  const { tokenEndpoint } = discovered.metadata;
  const { issuer } = revocationTarget(discovered);
  return haveSameOrigin(issuer, tokenEndpoint) ? undefined : tokenEndpoint;
}

/** Returns true if the metadata's server or the token endpoint has the origin of the issuer. */
function vouchesForIssuer(issuer: string, server: string, tokenEndpoint: string): boolean {
  return haveSameOrigin(issuer, server) || haveSameOrigin(issuer, tokenEndpoint);
}

/** Throws unless the URL is secure. Call for URLs that open in the browser or get a secret. */
function assertSecureEndpoint(address: string, what: string): void {
  if (!isSecureAddress(address)) {
    throw new OAuthFlowError('insecure_endpoint', `The ${what} is not an https URL`);
  }
}

/** Returns true if the endpoint is the declared resource, or below it. */
function resourceMatches(declared: string, endpoint: string): boolean {
  if (!haveSameOrigin(declared, endpoint)) return false;
  const above = withoutTrailingSlashes(new URL(declared).pathname);
  const path = withoutTrailingSlashes(new URL(endpoint).pathname);
  return path === above || path.startsWith(`${above}/`);
}

export function haveSameOrigin(one = '', other = ''): boolean {
  const origin = URL.parse(one)?.origin;
  return origin !== undefined && origin !== 'null' && origin === URL.parse(other)?.origin;
}

function texts(value: unknown): readonly string[] | undefined {
  return Array.isArray(value) ? value.filter(isText) : undefined;
}

function metadataRequest(url: string) {
  return {
    url,
    method: 'GET',
    headers: { accept: 'application/json' },
    redirects: 'same-origin',
  } as const;
}

function discoveryFailed(message: string): OAuthFlowError {
  return new OAuthFlowError('discovery_failed', message);
}
