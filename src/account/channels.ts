import type { Language } from '../common/language.ts';
import { pagePush, pageRequest } from '../common/page-channel.ts';

/** Whether what the page asked for was begun. */
export interface Acknowledgement {
  readonly ok: boolean;
}

/** Who is signed in, as a page may know it. */
export interface SessionSnapshot {
  /** "signed-out" also while a sign-in runs in the browser. */
  readonly status: 'signed-in' | 'signed-out';
  readonly account: { readonly email: string | null; readonly displayName: string | null } | null;
  readonly workspaceName: string | null;
  readonly organizationName: string | null;
  readonly appVersion: string;
  readonly locale: Language;
}

/** What the start-up failure page offers, in the order of its buttons, whoever is signed in. */
export const STARTUP_FAILURE_ACTIONS = ['retry', 'export-diagnostics', 'quit'] as const;

/** Whether the agent has models. */
export type GatewayStatus =
  | { readonly state: 'available' }
  | { readonly state: 'signed-out' }
  | {
      readonly state: 'unavailable';
      readonly reason: 'broker-down' | 'no-models' | 'not-member' | 'refused' | 'unreachable';
    };

export interface GatewayRetryResult {
  readonly status: GatewayStatus;
  /** The harness starts again, to get models that it does not have. */
  readonly restarting: boolean;
}

/** What the person has spent of this month's credits. */
export type CreditUsage =
  | {
      readonly status: 'ok';
      /** As "2030-01". */
      readonly billingPeriod: string;
      /** As "2030-02-01". */
      readonly resetsOn: string;
      readonly usedCredits: number;
      /** Null without a quota, and so is the percentage. */
      readonly quotaCredits: number | null;
      readonly percent: number | null;
      readonly level: 'ok' | 'warn' | 'over';
      readonly quotaIsZero: boolean;
      readonly organizationExhausted: boolean;
    }
  | { readonly status: 'unavailable' }
  | { readonly status: 'signed-out' };

export const loginRequests = {
  start: pageRequest<[], Acknowledgement>('login:start', 'login-page', 0, { ok: false }),
  cancel: pageRequest<[], Acknowledgement>('login:cancel', 'login-page', 0, { ok: false }),
  /** The link goes to the clipboard, never to the page. */
  copyLink: pageRequest<[], Acknowledgement>('login:copy-link', 'login-page', 0, { ok: false }),
} as const;

/** Leaving the account is answered before it is done: the page that follows tells the outcome. */
export const sessionRequests = {
  state: pageRequest<[], SessionSnapshot>('session:state', 'main-window'),
  signOut: pageRequest<[], Acknowledgement>('session:sign-out', 'main-window'),
  eraseLocalData: pageRequest<[], Acknowledgement>('session:erase-local-data', 'main-window'),
} as const;

/** The page then asks for the state again. */
export const sessionChanged = pagePush('session:changed');

export const gatewayStatusRequests = {
  read: pageRequest<[], GatewayStatus>('gateway-status:read', 'main-window'),
  retry: pageRequest<[], GatewayRetryResult>('gateway-status:retry', 'main-window'),
} as const;

export const creditUsageRequests = {
  read: pageRequest<[], CreditUsage>('credit-usage:read', 'main-window'),
} as const;

/** The page then reads the usage again. */
export const creditUsageChanged = pagePush('credit-usage:changed');
