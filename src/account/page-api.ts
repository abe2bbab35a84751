import type { Language } from '../common/language.ts';
import { pagePush, pageRequest } from '../common/page-channel.ts';

/** True if the action that the page requested has started. */
export interface Acknowledgement {
  readonly ok: boolean;
}

/** What a page may know about the session. */
export interface SessionSnapshot {
  /** Stays "signed-out" while a sign-in is running in the browser. */
  readonly status: 'signed-in' | 'signed-out';
  readonly account: { readonly email: string | null; readonly displayName: string | null } | null;
  readonly workspaceName: string | null;
  readonly organizationName: string | null;
  readonly appVersion: string;
  readonly locale: Language;
}

/** Buttons of the startup failure page, in their order. They work without a signed-in user. */
export const STARTUP_FAILURE_ACTIONS = ['retry', 'export-diagnostics', 'quit'] as const;

/** Tells whether the agent has models. */
export type GatewayStatus =
  | { readonly state: 'available' }
  | { readonly state: 'signed-out' }
  | {
      readonly state: 'unavailable';
      readonly reason: 'broker-down' | 'no-models' | 'not-member' | 'refused' | 'unreachable';
    };

export interface GatewayRetryResult {
  readonly status: GatewayStatus;
  /** True if the harness restarts to get new models. */
  readonly restarting: boolean;
}

/** The user's consumption of credits in the current month. */
export type CreditUsage =
  | {
      readonly status: 'ok';
      /** Formatted as "2030-01". */
      readonly billingPeriod: string;
      /** Formatted as "2030-02-01". */
      readonly resetsOn: string;
      readonly usedCredits: number;
      /** Null if there is no quota. The percentage is null then, too. */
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
  /** Copies the link to the clipboard. The page never gets it. */
  copyLink: pageRequest<[], Acknowledgement>('login:copy-link', 'login-page', 0, { ok: false }),
} as const;

/** Signing out is acknowledged before it is complete. The next page shows the result. */
export const sessionRequests = {
  state: pageRequest<[], SessionSnapshot>('session:state', 'main-window'),
  signOut: pageRequest<[], Acknowledgement>('session:sign-out', 'main-window'),
  eraseLocalData: pageRequest<[], Acknowledgement>('session:erase-local-data', 'main-window'),
} as const;

/** Tells pages to request the state again. */
export const sessionChanged = pagePush('session:changed');

export const gatewayStatusRequests = {
  read: pageRequest<[], GatewayStatus>('gateway-status:read', 'main-window'),
  retry: pageRequest<[], GatewayRetryResult>('gateway-status:retry', 'main-window'),
} as const;

export const creditUsageRequests = {
  read: pageRequest<[], CreditUsage>('credit-usage:read', 'main-window'),
} as const;

/** Tells pages to read the credit usage again. */
export const creditUsageChanged = pagePush('credit-usage:changed');
