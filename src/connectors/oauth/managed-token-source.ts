import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorOAuthClient, ExchangeResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

/**
 * Provides the access token for one service of the workspace, by exchanging the user's sign-in
 * token. Keeps it only in memory. Concurrent callers share one exchange.
 */
export interface ManagedTokenSource {
  /** Returns a token that stays valid for a minute, or for `minimumValidityMs` if given. */
  token(discovery: OAuthDiscovery, minimumValidityMs?: number): Promise<ManagedTokenOutcome>;
  /** Returns a new token, or that of a running exchange. */
  renew(discovery: OAuthDiscovery): Promise<ManagedTokenOutcome>;
  /** Forgets the token. Callers that wait for a new one get "superseded". */
  clear(): void;
}

export type ManagedTokenOutcome =
  | { readonly kind: 'ok'; readonly accessToken: string }
  /** `everExchanged` is true if the user had access earlier in this run of the app. */
  | { readonly kind: 'not_granted'; readonly code: string; readonly everExchanged: boolean }
  | { readonly kind: 'unavailable'; readonly code: string; readonly message: string }
  /** A retry cannot change this. */
  | { readonly kind: 'failed'; readonly code: string; readonly message: string }
  | { readonly kind: 'superseded' };

export interface ManagedTokenSourceOptions {
  readonly exchange: ConnectorOAuthClient['exchangeLoginToken'];
  /** Returns the user's sign-in token, or null if nobody is signed in. */
  readonly getLoginToken: () => Promise<string | null>;
  /** Returns a new sign-in token, after the auth server has refused the current one. */
  readonly refreshLoginToken: () => Promise<string | null>;
  /** Remembers whether an exchange has succeeded, also for later sources of the same service. */
  readonly history: { succeeded(): boolean; record(): void };
  readonly log: Log;
}

/**
 * Time before the expiry at which a token is replaced, so that it does not expire during a request.
 */
const EXPIRY_MARGIN_MS = 60_000;

export function createManagedTokenSource(options: ManagedTokenSourceOptions): ManagedTokenSource {
  const { exchange, getLoginToken, refreshLoginToken, history, log } = options;
  let current: { readonly accessToken: string; readonly expiresAt: number } | undefined;
  let running: PromiseWithResolvers<ManagedTokenOutcome> | undefined;

  function renew(discovery: OAuthDiscovery): Promise<ManagedTokenOutcome> {
    current = undefined;
    if (running) return running.promise;
    const exchanging = Promise.withResolvers<ManagedTokenOutcome>();
    running = exchanging;
    exchangeLogin(discovery)
      .catch((error: unknown): ExchangeResult => {
        const message = describeError(error);
        log(`exchange: stage=token result=unavailable code=unexpected_error (${message})`);
        return { kind: 'unavailable', code: 'unexpected_error', message };
      })
      .then((result) => {
        // After `clear`, the result is stale and may belong to another user.
        if (running !== exchanging) return;
        running = undefined;
        exchanging.resolve(toOutcome(result));
      });
    return exchanging.promise;
  }

  /** Exchanges the sign-in token. If the server refuses it, refreshes it and tries once more. */
  async function exchangeLogin(discovery: OAuthDiscovery): Promise<ExchangeResult> {
    const loginToken = await readLoginToken('login-token', getLoginToken);
    if (!loginToken) {
      log('exchange: stage=login-token result=unavailable code=no_session');
      return { kind: 'unavailable', code: 'no_session', message: 'No live sign-in to exchange' };
    }
    const result = await exchange(discovery, loginToken);
    if (result.kind !== 'subject_token_invalid') return result;

    const refused = 'orvane_error=subject_token_invalid';
    log(`exchange: stage=login-refresh ${refused}; refreshing the sign-in and trying once more`);
    const renewed = await readLoginToken('login-refresh', refreshLoginToken);
    if (!renewed) {
      log('exchange: stage=login-refresh result=unavailable code=login_required');
      const message = 'The sign-in could not be refreshed';
      return { kind: 'unavailable', code: 'login_required', message };
    }
    const second = await exchange(discovery, renewed);
    if (second.kind === 'subject_token_invalid') {
      const line = `exchange: stage=token result=unavailable ${refused}`;
      log(`${line} (still refused after refreshing the sign-in)`);
    }
    return second;
  }

  async function readLoginToken(
    stage: string,
    session: () => Promise<string | null>,
  ): Promise<string | null> {
    try {
      return await session();
    } catch (error) {
      const reason = `code=unexpected_error (${describeError(error)})`;
      log(`exchange: stage=${stage} result=unavailable ${reason}`);
      return null;
    }
  }

  function toOutcome(result: ExchangeResult): ManagedTokenOutcome {
    switch (result.kind) {
      case 'exchanged': {
        const { accessToken, accessTokenExpiresAt: expiresAt } = result;
        current = { accessToken, expiresAt };
        history.record();
        return { kind: 'ok', accessToken };
      }
      case 'not_granted':
        return { kind: 'not_granted', code: result.code, everExchanged: history.succeeded() };
      case 'subject_token_invalid':
        return { kind: 'unavailable', code: result.kind, message: result.message };
      default:
        return result;
    }
  }

  return Object.freeze<ManagedTokenSource>({
    async token(discovery, minimumValidityMs = 0) {
      const validity = Math.max(EXPIRY_MARGIN_MS, minimumValidityMs);
      if (current && Date.now() < current.expiresAt - validity) {
        return { kind: 'ok', accessToken: current.accessToken };
      }
      return renew(discovery);
    },
    renew,
    clear() {
      current = undefined;
      running?.resolve({ kind: 'superseded' });
      running = undefined;
    },
  });
}
