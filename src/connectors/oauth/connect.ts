import {
  CODE_CHALLENGE_METHOD,
  createCodeChallenge,
  createCodeVerifier,
  createState,
  verifyState,
} from '../../common/pkce.ts';
import { redact } from '../../common/redact.ts';
import { externalText } from '../external-text.ts';
import type { ConnectOptions, ConnectResult } from './client.ts';
import { type OAuthIdentity, registerClient, selectClientIdentity } from './client-identity.ts';
import {
  type AuthorizationServerMetadata,
  type DiscoveredAuthorization,
  discoverAuthorizationServer,
} from './discovery.ts';
import { describeFlowError, type OAuthFlow, OAuthFlowError } from './flow.ts';
import {
  type CallbackListener,
  type CallbackResult,
  startLoopbackCallbackServer,
} from './redirect-listener.ts';
import { postToken, toCredentials } from './token-endpoint.ts';

/** State of one attempt to authorize the app, for cancelling it and for showing its page again. */
export interface ConnectAttempt {
  cancelled: boolean;
  /** Undefined until the app listens for the redirect. */
  listener?: CallbackListener;
  /** The page in the browser. Undefined unless the app waits for the user there. */
  authorizeUrl?: string | undefined;
}

export interface ConnectFlowOptions {
  readonly identity: OAuthIdentity;
  readonly productName?: string | undefined;
  readonly openSignInPage: (url: string) => void;
  readonly onAuthorized: () => void;
}

const CANCELLED: ConnectResult = { kind: 'cancelled' };
/** Scope for a refresh token. */
const OFFLINE_ACCESS = 'offline_access';
const RETRYABLE_CALLBACK_ERRORS = ['temporarily_unavailable', 'server_error'];

/** Runs an authorization in the browser, from discovery to the credentials. */
export async function runConnect(
  flow: OAuthFlow,
  options: ConnectFlowOptions,
  { clientName, locale, confirmSignIn }: ConnectOptions,
  attempt: ConnectAttempt,
): Promise<ConnectResult> {
  const { log } = flow;
  try {
    const discovered = await discoverAuthorizationServer(flow);
    const { metadata } = discovered;
    if (attempt.cancelled) return CANCELLED;
    assertPkceSupported(metadata);
    const identity = selectClientIdentity(discovered, options.identity);
    log(`connect: client identity ${identity.kind}`);
    if (confirmSignIn && !(await confirmSignIn())) {
      log('connect: cancelled before the sign-in');
      return CANCELLED;
    }

    const verifier = createCodeVerifier();
    const state = createState();
    const listener = await startLoopbackCallbackServer({
      locale,
      productName: options.productName,
      isExpectedState: (received) => verifyState(state, received),
      afterError: (error) =>
        error === 'invalid_scope' ? reduceScopes(attempt, discovered, log) : undefined,
    });
    attempt.listener = listener;
    if (attempt.cancelled) return CANCELLED;
    const { redirectUri, port } = listener;
    const clientId =
      identity.kind === 'cimd'
        ? identity.clientId
        : await registerClient(flow, identity.registrationEndpoint, {
            name: clientName,
            redirectUri,
          });
    if (attempt.cancelled) return CANCELLED;

    const request: AuthorizationRequest = { clientId, redirectUri, verifier };
    attempt.authorizeUrl = buildAuthorizeUrl(discovered, request, state);
    log(`connect: opening the browser (loopback port ${port})`);
    options.openSignInPage(attempt.authorizeUrl);
    const callback = await listener.result;
    attempt.authorizeUrl = undefined;
    if (!isFromIssuer(metadata, callback)) {
      log(
        callback.kind === 'code'
          ? 'connect: callback iss did not match the authorization server; code not redeemed'
          : 'connect: error callback iss did not match the authorization server; ignored',
      );
      const message = 'The authorization response came from an unexpected issuer';
      return { kind: 'failed', code: 'issuer_mismatch', message };
    }
    if (callback.kind !== 'code') return describeMissingCode(flow, callback);
    options.onAuthorized();
    return await redeemCode(flow, discovered, request, callback.code);
  } catch (error) {
    const { code, message, retryable } = describeFlowError(error);
    log(`connect: ${code} (${message})`);
    return { kind: retryable ? 'unavailable' : 'failed', code, message };
  } finally {
    await attempt.listener?.close();
  }
}

interface AuthorizationRequest {
  readonly clientId: string;
  readonly redirectUri: string;
  readonly verifier: string;
}

function assertPkceSupported({ codeChallengeMethodsSupported }: AuthorizationServerMetadata): void {
  if (codeChallengeMethodsSupported?.includes(CODE_CHALLENGE_METHOD)) return;
  throw new OAuthFlowError(
    'pkce_unsupported',
    codeChallengeMethodsSupported
      ? `The authorization server does not support ${CODE_CHALLENGE_METHOD}`
      : 'The authorization server does not declare code_challenge_methods_supported',
  );
}

/** Returns the URL of the sign-in page. Requests all scopes of the server, and a refresh token. */
function buildAuthorizeUrl(
  { resource, metadata }: DiscoveredAuthorization,
  { clientId, redirectUri, verifier }: AuthorizationRequest,
  state: string,
): string {
  const url = new URL(metadata.authorizationEndpoint);
  const parameters = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: [...new Set([...metadata.scopesSupported, OFFLINE_ACCESS])].join(' '),
    state,
    code_challenge: createCodeChallenge(verifier),
    code_challenge_method: CODE_CHALLENGE_METHOD,
    resource,
    // OpenID Connect ignores offline_access unless the user is asked for consent.
    ...(metadata.scopesSupported.includes(OFFLINE_ACCESS) && { prompt: 'consent' }),
  };
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return url.href;
}

/**
 * Returns the URL for a second attempt after "invalid_scope", with fewer scopes. Some servers
 * refuse all scopes that they don't list or don't allow for this client. The scopes of the resource
 * come first, because a token without any scope may be useless. Returns undefined if nothing is
 * left to remove.
 */
function reduceScopes(
  attempt: ConnectAttempt,
  { resourceScopes, metadata: { scopesSupported } }: DiscoveredAuthorization,
  log: OAuthFlow['log'],
): string | undefined {
  const url = URL.parse(attempt.authorizeUrl ?? '');
  const refused = url?.searchParams.get('scope');
  if (!url || typeof refused !== 'string') return undefined;
  const offline = scopesSupported.filter((scope) => scope === OFFLINE_ACCESS);
  const needed = [...new Set([...resourceScopes, ...offline])].join(' ');
  if (resourceScopes.length > 0 && needed !== refused) url.searchParams.set('scope', needed);
  else url.searchParams.delete('scope');
  attempt.authorizeUrl = url.href;
  log('connect: a scope was refused; asking once more for less');
  return url.href;
}

/** Returns true if the redirect comes from the expected issuer, to prevent mix-up attacks. */
function isFromIssuer(
  { issuer, issParameterSupported }: AuthorizationServerMetadata,
  callback: CallbackResult,
): boolean {
  if (callback.kind !== 'code' && callback.kind !== 'error') return true;
  return callback.iss === undefined ? !issParameterSupported : callback.iss === issuer;
}

function describeMissingCode(
  { log }: OAuthFlow,
  callback: Exclude<CallbackResult, { readonly kind: 'code' }>,
): ConnectResult {
  switch (callback.kind) {
    case 'timeout':
      log('connect: timed out waiting for the callback');
      return { kind: 'timeout' };
    case 'cancelled':
      log('connect: cancelled');
      return CANCELLED;
    case 'failed': {
      const message = redact(callback.message);
      log(`connect: loopback listener failed (${message})`);
      return { kind: 'failed', code: 'listener_failed', message };
    }
    case 'error':
      return describeRefusal(log, callback);
  }
}

function describeRefusal(
  log: OAuthFlow['log'],
  callback: Extract<CallbackResult, { readonly kind: 'error' }>,
): ConnectResult {
  const error = externalText(callback.error) ?? '';
  const description = externalText(callback.description);
  const orvaneError = externalText(callback.orvaneError);
  const message = (otherwise: string) => redact(description ?? otherwise);
  if (orvaneError === 'scope_not_granted') {
    log('connect: scope_not_granted');
    return { kind: 'scope_not_granted', message: message(orvaneError) };
  }
  if (error === 'access_denied' && !orvaneError) {
    log('connect: denied');
    return { kind: 'denied' };
  }
  if (RETRYABLE_CALLBACK_ERRORS.includes(error)) {
    log(`connect: authorization server unavailable (${error})`);
    return { kind: 'unavailable', code: error, message: message(error) };
  }
  log(`connect: authorization failed (${error}${detailOf(orvaneError)})`);
  return { kind: 'failed', code: orvaneError ?? error, message: message(error) };
}

async function redeemCode(
  flow: OAuthFlow,
  discovered: DiscoveredAuthorization,
  { clientId, redirectUri, verifier }: AuthorizationRequest,
  code: string,
): Promise<ConnectResult> {
  const { log } = flow;
  const response = await postToken(flow, discovered.metadata.tokenEndpoint, {
    grant_type: 'authorization_code',
    client_id: clientId,
    code,
    redirect_uri: redirectUri,
    code_verifier: verifier,
    resource: discovered.resource,
  });
  if (response.kind === 'invalid_grant') {
    const { orvaneError, message } = response;
    log(`connect: token exchange refused (invalid_grant${detailOf(orvaneError)})`);
    return orvaneError === 'scope_not_granted'
      ? { kind: 'scope_not_granted', message }
      : { kind: 'failed', code: orvaneError ?? 'invalid_grant', message };
  }
  if (response.kind === 'error') {
    const { retryable, message } = response;
    log(`connect: token exchange failed (${message})`);
    const kind = retryable ? 'unavailable' : 'failed';
    return { kind, code: 'token_exchange_failed', message };
  }
  const credentials = toCredentials(clientId, response, discovered);
  if (!credentials) {
    log('connect: token response granted no refresh_token');
    const message = 'The token response carried no refresh_token';
    return { kind: 'failed', code: 'missing_refresh_token', message };
  }
  log('connect: connected');
  return { kind: 'connected', credentials };
}

function detailOf(orvaneError: string | undefined): string {
  return orvaneError ? `, ${orvaneError}` : '';
}
