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
