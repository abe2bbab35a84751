import { isFiniteNumber, isText, nonEmptyText, parseJsonObject } from '../../common/records.ts';
import { redact } from '../../common/redact.ts';
import type { ConnectorCredentials } from '../credentials.ts';
import { isSuccess } from '../mcp/exchange.ts';
import {
  type DiscoveredAuthorization,
  foreignTokenEndpoint,
  revocationTarget,
} from './discovery.ts';
import { type OAuthFlow, readErrorFields } from './flow.ts';

export type TokenEndpointAnswer =
  | TokenGrant
  /** The code or refresh token is invalid or has expired. */
  | {
      readonly kind: 'invalid_grant';
      readonly orvaneError?: string | undefined;
      readonly message: string;
    }
  | {
      readonly kind: 'error';
      readonly retryable: boolean;
      readonly message: string;
      readonly error?: string | undefined;
      readonly orvaneError?: string | undefined;
    };

export interface TokenGrant {
  readonly kind: 'ok';
  readonly accessToken: string;
  readonly refreshToken?: string | undefined;
  readonly expiresInSeconds: number;
  readonly grantedScopes?: readonly string[] | undefined;
}

export async function postToken(
  { send }: OAuthFlow,
  tokenEndpoint: string,
  parameters: Readonly<Record<string, string>>,
): Promise<TokenEndpointAnswer> {
  const outcome = await send('oauth.token', formRequest(tokenEndpoint, parameters));
  const failed = (message: string, retryable = false): TokenEndpointAnswer => ({
    kind: 'error',
    retryable,
    message,
  });
  if (outcome.kind === 'timeout') return failed('Timed out calling the token endpoint', true);
  if (outcome.kind === 'network-error') {
    return failed(`Could not reach the token endpoint: ${outcome.message}`, true);
  }

  const { status, body } = outcome;
  if (!isSuccess(status)) {
    const { error, description, orvaneError } = readErrorFields(body);
    if (status === 400 && error === 'invalid_grant') {
      return { kind: 'invalid_grant', orvaneError, message: redact(description ?? error) };
    }
    const message = `The token endpoint answered ${status}${error ? ` (${error})` : ''}`;
    return {
      kind: 'error',
      retryable: status >= 500,
      message: redact(message),
      error,
      orvaneError,
    };
  }

  const document = parseJsonObject(body);
  if (!document) return failed('The token endpoint answered 2xx with a non-JSON body');
  const accessToken = headerText(document.access_token);
  const { expires_in: expiresInSeconds, scope } = document;
  if (!accessToken || !isFiniteNumber(expiresInSeconds) || expiresInSeconds <= 0) {
    return failed('The token response was missing access_token or a usable expires_in');
  }
  return {
    kind: 'ok',
    accessToken,
    refreshToken: nonEmptyText(document.refresh_token),
    expiresInSeconds,
    grantedScopes: typeof scope === 'string' ? scope.split(' ').filter(Boolean) : undefined,
  };
}

/** Returns undefined for a text that cannot be sent in a header. */
function headerText(value: unknown): string | undefined {
  return isText(value) && /^[\x21-\x7e]+$/.test(value) ? value : undefined;
}

/** Returns a form request with secrets, which must not follow redirects. */
export function formRequest(url: string, parameters: Readonly<Record<string, string>>) {
  return {
    url,
    method: 'POST',
    headers: {
      accept: 'application/json',
      'content-type': 'application/x-www-form-urlencoded',
    },
    body: String(new URLSearchParams(parameters)),
    redirects: 'none',
  } as const;
}

/** Returns the expiry in milliseconds since 1970, limited to a safe integer. */
export function expiryOf({ expiresInSeconds }: TokenGrant, now: number): number {
  return Math.min(now + expiresInSeconds * 1000, Number.MAX_SAFE_INTEGER);
}

/** Returns the credentials to store. Undefined if the grant has no refresh token. */
export function toCredentials(
  clientId: string,
  grant: TokenGrant,
  discovered: DiscoveredAuthorization,
): ConnectorCredentials | undefined {
  const { accessToken, refreshToken, grantedScopes } = grant;
  if (!refreshToken) return undefined;
  const tokenEndpoint = foreignTokenEndpoint(discovered);
  return {
    clientId,
    accessToken,
    refreshToken,
    accessTokenExpiresAt: expiryOf(grant, Date.now()),
    revocation: revocationTarget(discovered),
    ...(tokenEndpoint && { foreignTokenEndpoint: tokenEndpoint }),
    grantedScopes,
  };
}
