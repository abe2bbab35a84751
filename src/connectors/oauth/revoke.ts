import { isSecureAddress } from '../../common/page-address.ts';
import { redact } from '../../common/redact.ts';
import { externalText } from '../external-text.ts';
import { isSuccess } from '../mcp/exchange.ts';
import type { RevocableGrant, RevokeResult } from './client.ts';
import { discoverAuthorizationServer, revocationTarget } from './discovery.ts';
import { describeFlowError, type OAuthFlow, readErrorFields } from './flow.ts';
import { formRequest } from './token-endpoint.ts';

/** Revokes a refresh token, and with it the grant, at the authorization server. */
export async function runRevoke(flow: OAuthFlow, grant: RevocableGrant): Promise<RevokeResult> {
  const { send, log } = flow;
  const target = await findEndpoint(flow, grant);
  if ('kind' in target) return target;

  const outcome = await send(
    'oauth.revoke',
    formRequest(target.endpoint, {
      token: grant.refreshToken,
      token_type_hint: 'refresh_token',
      client_id: grant.clientId,
    }),
  );
  const failed = (kind: 'unavailable' | 'refused', code: string, text: string): RevokeResult => {
    const message = redact(text);
    log(`revoke: ${kind} (${message})`);
    return { kind, code, message };
  };
  if (outcome.kind === 'timeout') {
    return failed('unavailable', 'timeout', 'Timed out calling the revocation endpoint');
  }
  if (outcome.kind === 'network-error') {
    const text = `Could not reach the revocation endpoint: ${outcome.message}`;
    return failed('unavailable', 'network_error', text);
  }
  // A web page can be the server's own. That of a hotel's network fails earlier, because of HTTPS.
  const { status, body } = outcome;
  if (isSuccess(status)) {
    log(`revoke: revoked (${status})`);
    return { kind: 'revoked' };
  }
  const { error } = readErrorFields(body);
  return failed(
    status === 429 || status >= 500 ? 'unavailable' : 'refused',
    error ?? `http_${status}`,
    `The revocation endpoint answered ${status}${error ? ` (${error})` : ''}`,
  );
}

/** Returns the endpoint that is stored with the grant, or discovers it. */
async function findEndpoint(
  flow: OAuthFlow,
  { revocation }: RevocableGrant,
): Promise<{ readonly endpoint: string } | RevokeResult> {
  const { log } = flow;
  if (revocation) {
    const { revocationEndpoint: endpoint } = revocation;
    const issuer = externalText(revocation.issuer);
    if (endpoint === null) {
      log(`revoke: the authorization server (${issuer}) offers no revocation_endpoint`);
      return { kind: 'unsupported' };
    }
    if (!isSecureAddress(endpoint)) {
      log('revoke: refused at the recorded target (insecure_endpoint)');
      const message = 'The recorded revocation endpoint is not an https URL';
      return { kind: 'refused', code: 'insecure_endpoint', message };
    }
    log(`revoke: using the recorded revocation endpoint (${issuer}); no discovery`);
    return { endpoint };
  }
  try {
    const { revocationEndpoint } = revocationTarget(await discoverAuthorizationServer(flow));
    if (revocationEndpoint !== null) return { endpoint: revocationEndpoint };
    log('revoke: the authorization server offers no revocation_endpoint');
    return { kind: 'unsupported' };
  } catch (error) {
    const { code, message, retryable } = describeFlowError(error);
    const kind = retryable ? 'unavailable' : 'refused';
    log(`revoke: ${kind} at discovery (${code}: ${message})`);
    return { kind, code, message };
  }
}
