import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { ConnectorOAuthClient, ExchangeResult } from './client.ts';
import type { OAuthDiscovery } from './discovery.ts';

/**
 * The token of one service of the workspace's own, exchanged for the person's sign-in token and held in
 * memory alone. Callers at the same time share one exchange.
 */
export interface ManagedTokenSource {
  /** The token at hand while it stays valid for a minute, or for the longer time that is asked for. */
  token(discovery: OAuthDiscovery, minimumValidityMs?: number): Promise<ManagedTokenOutcome>;
  /** A new one, or that of an exchange under way. */
  renew(discovery: OAuthDiscovery): Promise<ManagedTokenOutcome>;
  /** Forgets the token. Who waits for one gets "superseded". */
  clear(): void;
}

export type ManagedTokenOutcome =
  | { readonly kind: 'ok'; readonly accessToken: string }
  /** `everExchanged`: it was granted before in this run of the app, so it has been taken back. */
  | { readonly kind: 'not_granted'; readonly code: string; readonly everExchanged: boolean }
  | { readonly kind: 'unavailable'; readonly code: string; readonly message: string }
  /** Trying again cannot change it. */
  | { readonly kind: 'failed'; readonly code: string; readonly message: string }
  | { readonly kind: 'superseded' };

export interface ManagedTokenSourceOptions {
  readonly exchange: ConnectorOAuthClient['exchangeLoginToken'];
  /** The person's sign-in token; null when nobody is signed in. */
  readonly getLoginToken: () => Promise<string | null>;
  /** A new one, after the auth server called that one invalid. */
  readonly refreshLoginToken: () => Promise<string | null>;
  /** Whether this service has ever been exchanged for; outlives this source. */
  readonly history: { succeeded(): boolean; record(): void };
  readonly log: Log;
}

/** A token is not handed out in its last minute: the request that carries it takes time too. */
const RENEW_SKEW_MS = 60_000;

export function createManagedTokenSource(options: ManagedTokenSourceOptions): ManagedTokenSource {
  const { exchange, getLoginToken, refreshLoginToken, history, log } = options;
  let held: { readonly accessToken: string; readonly expiresAt: number } | undefined;
  let running: PromiseWithResolvers<ManagedTokenOutcome> | undefined;

  function renew(discovery: OAuthDiscovery): Promise<ManagedTokenOutcome> {
    held = undefined;
    if (running) return running.promise;
    const mine = Promise.withResolvers<ManagedTokenOutcome>();
    running = mine;
    exchangeLogin(discovery)
      .catch((error: unknown): ExchangeResult => {
        const message = describeError(error);
        log(`exchange: stage=token result=unavailable code=unexpected_error (${message})`);
        return { kind: 'unavailable', code: 'unexpected_error', message };
      })
      .then((answer) => {
        // After `clear` nobody waits for it, and it may be another person's.
        if (running !== mine) return;
        running = undefined;
        mine.resolve(accept(answer));
      });
    return mine.promise;
  }

  /** At most two exchanges, with one renewal of the sign-in between them. */
  async function exchangeLogin(discovery: OAuthDiscovery): Promise<ExchangeResult> {
    const loginToken = await ask('login-token', getLoginToken);
    if (!loginToken) {
      log('exchange: stage=login-token result=unavailable code=no_session');
      return { kind: 'unavailable', code: 'no_session', message: 'No live sign-in to exchange' };
    }
    const answer = await exchange(discovery, loginToken);
    if (answer.kind !== 'subject_token_invalid') return answer;

    const refused = 'orvane_error=subject_token_invalid';
    log(`exchange: stage=login-refresh ${refused}; refreshing the sign-in and trying once more`);
    const renewed = await ask('login-refresh', refreshLoginToken);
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

  async function ask(stage: string, session: () => Promise<string | null>): Promise<string | null> {
    try {
      return await session();
    } catch (error) {
      const reason = `code=unexpected_error (${describeError(error)})`;
      log(`exchange: stage=${stage} result=unavailable ${reason}`);
      return null;
    }
  }

  function accept(answer: ExchangeResult): ManagedTokenOutcome {
    switch (answer.kind) {
      case 'exchanged': {
        const { accessToken, accessTokenExpiresAt: expiresAt } = answer;
        held = { accessToken, expiresAt };
        history.record();
        return { kind: 'ok', accessToken };
      }
      case 'not_granted':
        return { kind: 'not_granted', code: answer.code, everExchanged: history.succeeded() };
      case 'subject_token_invalid':
        return { kind: 'unavailable', code: answer.kind, message: answer.message };
      default:
        return answer;
    }
  }

  return Object.freeze<ManagedTokenSource>({
    async token(discovery, minimumValidityMs = 0) {
      const validity = Math.max(RENEW_SKEW_MS, minimumValidityMs);
      if (held && Date.now() < held.expiresAt - validity) {
        return { kind: 'ok', accessToken: held.accessToken };
      }
      return renew(discovery);
    },
    renew,
    clear() {
      held = undefined;
      running?.resolve({ kind: 'superseded' });
      running = undefined;
    },
  });
}
