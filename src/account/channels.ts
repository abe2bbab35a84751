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
export const STARTUP_FAILURE_ACTIONS = ['retry', 'quit'] as const;

export const loginRequests = {
  start: pageRequest<[], Acknowledgement>('login:start', 'login-page', { ok: false }),
  cancel: pageRequest<[], Acknowledgement>('login:cancel', 'login-page', { ok: false }),
  /** The link goes to the clipboard, never to the page. */
  copyLink: pageRequest<[], Acknowledgement>('login:copy-link', 'login-page', { ok: false }),
} as const;

/** Leaving the account is answered before it is done: the page that follows tells the outcome. */
export const sessionRequests = {
  state: pageRequest<[], SessionSnapshot>('session:state', 'main-window'),
  signOut: pageRequest<[], Acknowledgement>('session:sign-out', 'main-window'),
  eraseLocalData: pageRequest<[], Acknowledgement>('session:erase-local-data', 'main-window'),
} as const;

/** The page then asks for the state again. */
export const sessionChanged = pagePush('session:changed');
