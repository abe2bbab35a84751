import { describeError } from '../../common/errors.ts';
import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { redact } from '../../common/redact.ts';
import type { ConnectorCredentials } from '../credentials.ts';
import type { OAuthIdentity } from './client-identity.ts';
import { type ConnectAttempt, runConnect } from './connect.ts';
import type { OAuthDiscovery } from './discovery.ts';
import { createOAuthFlow } from './flow.ts';
import { runLoginTokenExchange } from './login-token-exchange.ts';
import { runRefresh } from './refresh.ts';
import { runRevoke } from './revoke.ts';

/**
 * Obtains, refreshes and revokes the tokens of connectors. Returns every expected failure as a
 * result, and never rejects. Messages in results contain no secrets, so they can be logged.
 */
export interface ConnectorOAuthClient {
  /**
   * Lets the user authorize the app in the browser, which may take up to 15 minutes. Stores
   * nothing. A second call for the same key opens the page again, and returns the same result.
   */
  connect(options: ConnectOptions): Promise<ConnectResult>;
  /**
   * Cancels a running `connect`, or all of them if there is no key. A new one can begin at once. If
   * the old one has already received its code, it may still return credentials, which the caller
   * must revoke. Resolves when the port of the redirect is closed.
   */
  cancelConnect(storageKey?: string): Promise<void>;
  /** Opens the sign-in page of a running `connect` again, in case the user has closed it. */
  showAgain(storageKey: string): void;
  /** Refreshes a grant. Afterwards, only the credentials in the result are valid. */
  refresh(credentials: ConnectorCredentials, discovery: OAuthDiscovery): Promise<RefreshResult>;
  revoke(grant: RevocableGrant, discovery: OAuthDiscovery): Promise<RevokeResult>;
  /** Exchanges the user's sign-in token for a token of one of the workspace's services. */
  exchangeLoginToken(discovery: OAuthDiscovery, loginToken: string): Promise<ExchangeResult>;
}

export interface ConnectOptions {
  readonly storageKey: string;
  readonly discovery: OAuthDiscovery;
  /** Name with which the app registers at the authorization server. */
  readonly clientName: string;
  /** Language of the page that the browser shows at the end. Default: English. */
  readonly locale?: Language | undefined;
  /** Called before the sign-in page opens. Resolves to false to cancel. Default: not asked. */
  readonly confirmSignIn?: (() => Promise<boolean>) | undefined;
}

/** The part of a grant that is needed to revoke it. */
export type RevocableGrant = Pick<ConnectorCredentials, 'clientId' | 'refreshToken' | 'revocation'>;

interface Refusal {
  readonly code: string;
  readonly message: string;
}

export type ConnectResult =
  | { readonly kind: 'connected'; readonly credentials: ConnectorCredentials }
  | { readonly kind: 'cancelled' }
  /** The user has declined in the browser. */
  | { readonly kind: 'denied' }
  /** The browser did not come back in time. */
  | { readonly kind: 'timeout' }
  /** The workspace has not given the user access to the service. */
  | { readonly kind: 'scope_not_granted'; readonly message: string }
  /** A later attempt may succeed. */
  | ({ readonly kind: 'unavailable' } & Refusal)
  | ({ readonly kind: 'failed' } & Refusal);

export type RefreshResult =
  | { readonly kind: 'refreshed'; readonly credentials: ConnectorCredentials }
  /** The grant is no longer valid. An administrator may have revoked it or removed the scope. */
  | {
      readonly kind: 'grant_revoked' | 'scope_not_granted' | 'invalid_grant';
      readonly message: string;
    }
  /** The server no longer accepts the app as the grant's client. A retry cannot change that. */
  | { readonly kind: 'client_refused'; readonly message: string }
  /** Temporary failure. The grant has not changed. */
  | { readonly kind: 'unavailable'; readonly message: string };

export type RevokeResult =
  | { readonly kind: 'revoked' }
  /** The server has no revocation endpoint. */
  | { readonly kind: 'unsupported' }
  /** A retry cannot change this. */
  | ({ readonly kind: 'refused' } & Refusal)
  | ({ readonly kind: 'unavailable' } & Refusal);

export type ExchangeResult =
  | {
      readonly kind: 'exchanged';
      readonly accessToken: string;
      /** Milliseconds since 1970. */
      readonly accessTokenExpiresAt: number;
      readonly grantedScopes?: readonly string[] | undefined;
    }
  /** The sign-in token has expired. Refresh it and try again. */
  | { readonly kind: 'subject_token_invalid'; readonly message: string }
  | ({ readonly kind: 'not_granted' } & Refusal)
  | ({ readonly kind: 'unavailable' } & Refusal)
  /** The service is not one of this environment, or its metadata is invalid. No token was sent. */
  | ({ readonly kind: 'failed' } & Refusal);

export interface ConnectorOAuthClientOptions {
  /** Default: `sendHttpRequest`. */
  readonly request?: SendHttpRequest | undefined;
  /** Timeout for each request. */
  readonly requestTimeoutMs?: number | undefined;
  readonly openExternal: (url: string) => Promise<void>;
  /** Called with a sign-in page that did not open. The user may still open it in another way. */
  readonly onUnopened: (url: string) => void;
  /** Called when the browser comes back with the user's authorization. */
  readonly onAuthorized: () => void;
  readonly log: Log;
  /** Shown on the page that the browser shows at the end. */
  readonly productName?: string | undefined;
  readonly identity: OAuthIdentity;
}

const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

export function createConnectorOAuthClient(
  options: ConnectorOAuthClientOptions,
): ConnectorOAuthClient {
  const { request, requestTimeoutMs: timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS, identity } = options;
  const log: Log = (line) => options.log(redact(line));
  const createFlow = (discovery: OAuthDiscovery) =>
    createOAuthFlow({ request, timeoutMs, log }, discovery);
  /** Running attempts by storage key. */
  const attempts = new Map<string, RunningAttempt>();

  function showAgain(storageKey: string): void {
    const authorizeUrl = attempts.get(storageKey)?.attempt.authorizeUrl;
    if (!authorizeUrl) return;
    log('connect: already in flight; re-focusing the browser');
    openSignInPage(authorizeUrl);
  }

  function openSignInPage(url: string): void {
    options.openExternal(url).catch((error: unknown) => {
      log(`connect: the browser could not be opened (${describeError(error)})`);
      // The system may report a failure only when the user closes the browser.
      const waiting = [...attempts.values()].some(({ attempt }) => attempt.authorizeUrl === url);
      if (waiting) options.onUnopened(url);
    });
  }

  async function connect(connectOptions: ConnectOptions): Promise<ConnectResult> {
    const { storageKey, discovery } = connectOptions;
    const running = attempts.get(storageKey);
    if (running) {
      showAgain(storageKey);
      return running.result;
    }
    const attempt: ConnectAttempt = { cancelled: false };
    const result = runConnect(
      createFlow(discovery),
      { ...options, openSignInPage },
      connectOptions,
      attempt,
    ).finally(() => {
      if (attempts.get(storageKey)?.attempt === attempt) attempts.delete(storageKey);
    });
    attempts.set(storageKey, { attempt, result });
    return result;
  }

  async function cancelConnect(storageKey?: string): Promise<void> {
    const cancelled = [...attempts].filter(
      ([key]) => storageKey === undefined || key === storageKey,
    );
    for (const [key, { attempt }] of cancelled) {
      attempt.cancelled = true;
      attempts.delete(key);
    }
    await Promise.all(cancelled.map(([, { attempt }]) => attempt.listener?.close()));
  }

  return Object.freeze<ConnectorOAuthClient>({
    connect,
    cancelConnect,
    showAgain,
    refresh: (credentials, discovery) => runRefresh(createFlow(discovery), credentials),
    revoke: (grant, discovery) => runRevoke(createFlow(discovery), grant),
    exchangeLoginToken: (discovery, loginToken) =>
      runLoginTokenExchange(
        createFlow(discovery),
        identity.environmentAuthorizationServer,
        loginToken,
      ),
  });
}

interface RunningAttempt {
  readonly attempt: ConnectAttempt;
  readonly result: Promise<ConnectResult>;
}
