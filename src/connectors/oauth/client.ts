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
 * Obtains, renews and gives back the connectors' tokens. Every expected failure is a result: nothing
 * here rejects. Messages may reach a log as they are; no secret is in them.
 */
export interface ConnectorOAuthClient {
  /**
   * Authorizes in the system browser; takes as long as the person does, up to 15 minutes. Stores nothing.
   * A second call for a storage key joins the first, and shows its page again.
   */
  connect(options: ConnectOptions): Promise<ConnectResult>;
  /**
   * The running `connect` answers "cancelled", and a new one can begin at once. One that is already
   * redeeming its code answers its credentials all the same: whoever has cancelled it revokes them.
   * Settles when the port is closed. Without a key it ends every one.
   */
  cancelConnect(storageKey?: string): Promise<void>;
  /** Opens the page of a running `connect` again, for a person who has closed it. */
  showAgain(storageKey: string): void;
  /** Spends the refresh token: the answer's credentials are the only ones that are valid after it. */
  refresh(credentials: ConnectorCredentials, discovery: OAuthDiscovery): Promise<RefreshResult>;
  revoke(grant: RevocableGrant, discovery: OAuthDiscovery): Promise<RevokeResult>;
  /** For a service of the workspace's own: its token for the person's sign-in token. */
  exchangeLoginToken(discovery: OAuthDiscovery, loginToken: string): Promise<ExchangeResult>;
}

export interface ConnectOptions {
  readonly storageKey: string;
  readonly discovery: OAuthDiscovery;
  /** As what the app registers at the authorization server. */
  readonly clientName: string;
  /** Of the page that the browser ends on. Absent: English. */
  readonly locale?: Language | undefined;
}

/** What it takes to revoke; `ConnectorCredentials` and `PendingTokenRevoke` both have it. */
export type RevocableGrant = Pick<ConnectorCredentials, 'clientId' | 'refreshToken' | 'revocation'>;

interface Refusal {
  readonly code: string;
  readonly message: string;
}

export type ConnectResult =
  | { readonly kind: 'connected'; readonly credentials: ConnectorCredentials }
  | { readonly kind: 'cancelled' }
  /** By the person, in the browser. */
  | { readonly kind: 'denied' }
  /** The browser did not come back in time. */
  | { readonly kind: 'timeout' }
  /** The workspace has not opened the service to this person. */
  | { readonly kind: 'scope_not_granted'; readonly message: string }
  /** The same attempt may succeed later. */
  | ({ readonly kind: 'unavailable' } & Refusal)
  | ({ readonly kind: 'failed' } & Refusal);

export type RefreshResult =
  | { readonly kind: 'refreshed'; readonly credentials: ConnectorCredentials }
  /** The grant is gone: by an administrator, with the scope, or for a reason that the server keeps. */
  | {
      readonly kind: 'grant_revoked' | 'scope_not_granted' | 'invalid_grant';
      readonly message: string;
    }
  /** The server does not know the app any more, or not as the grant's owner. Trying again is no use. */
  | { readonly kind: 'client_refused'; readonly message: string }
  /** The grant stands as it was. */
  | { readonly kind: 'unavailable'; readonly message: string };

export type RevokeResult =
  | { readonly kind: 'revoked' }
  /** The server offers no revocation. */
  | { readonly kind: 'unsupported' }
  /** Trying again cannot change it. */
  | ({ readonly kind: 'refused' } & Refusal)
  | ({ readonly kind: 'unavailable' } & Refusal);

export type ExchangeResult =
  | {
      readonly kind: 'exchanged';
      readonly accessToken: string;
      /** In milliseconds since 1970. */
      readonly accessTokenExpiresAt: number;
      readonly grantedScopes?: readonly string[] | undefined;
    }
  /** The sign-in token is not valid any more; a renewed one may be. */
  | { readonly kind: 'subject_token_invalid'; readonly message: string }
  | ({ readonly kind: 'not_granted' } & Refusal)
  | ({ readonly kind: 'unavailable' } & Refusal)
  /** Nothing was sent: the service is not one of this environment's own. */
  | ({ readonly kind: 'failed' } & Refusal);

export interface ConnectorOAuthClientOptions {
  /** Absent: the app's own, without a proxy. */
  readonly request?: SendHttpRequest | undefined;
  /** Of each request. */
  readonly requestTimeoutMs?: number | undefined;
  readonly openExternal: (url: string) => Promise<void>;
  /** Called with a sign-in page that did not open. The user may still open it in another way. */
  readonly onUnopened: (url: string) => void;
  /** Called when the browser comes back with the user's authorization. */
  readonly onAuthorized: () => void;
  readonly log: Log;
  /** On the page that the browser ends on. */
  readonly productName?: string | undefined;
  readonly identity: OAuthIdentity;
}

const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

export function createConnectorOAuthClient(
  options: ConnectorOAuthClientOptions,
): ConnectorOAuthClient {
  const { request, requestTimeoutMs: timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS, identity } = options;
  const log: Log = (line) => options.log(redact(line));
  const begin = (discovery: OAuthDiscovery) =>
    createOAuthFlow({ request, timeoutMs, log }, discovery);
  /** By storage key. */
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
      options.onUnopened(url);
    });
  }

  async function connect({
    storageKey,
    discovery,
    ...how
  }: ConnectOptions): Promise<ConnectResult> {
    const running = attempts.get(storageKey);
    if (running) {
      showAgain(storageKey);
      return running.result;
    }
    const attempt: ConnectAttempt = { cancelled: false };
    const result = runConnect(
      begin(discovery),
      { ...options, openSignInPage },
      how,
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
    refresh: (credentials, discovery) => runRefresh(begin(discovery), credentials),
    revoke: (grant, discovery) => runRevoke(begin(discovery), grant),
    exchangeLoginToken: (discovery, loginToken) =>
      runLoginTokenExchange(begin(discovery), identity.environmentAuthorizationServer, loginToken),
  });
}

interface RunningAttempt {
  readonly attempt: ConnectAttempt;
  readonly result: Promise<ConnectResult>;
}
