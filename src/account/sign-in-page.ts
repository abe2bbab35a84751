import { type Language, textsIn } from '../common/language.ts';
import type { SignedOutReason } from './session.ts';
import { loginNoticeTexts, loginPageTexts, loginStageTexts } from './texts.ts';

export type LoginStage =
  /** Nothing runs. */
  | 'start'
  /** A sign-in runs in the browser. */
  | 'waiting'
  /** One that the person has to take there: the system's browser could not be opened. */
  | 'unopened'
  /** The last attempt did not sign in. */
  | 'failed';

export type LoginNotice = keyof typeof loginNoticeTexts;

/** What the sign-in page draws: every text of it in the person's language. */
export interface LoginViewModel {
  readonly locale: Language;
  readonly stage: LoginStage;
  readonly heading: string;
  readonly summary: string;
  /** Empty while a sign-in runs, where the page has no such button. */
  readonly primaryLabel: string;
  readonly primaryBusyLabel: string;
  readonly cancelLabel: string;
  /** Empty while none runs. */
  readonly copyLinkLabel: string;
  readonly copiedNotice: string;
  readonly copyFailedNotice: string;
  /** Shown when the page finds no `ravkLogin`. */
  readonly bridgeMissingNotice: string;
  /** Why the person is back on this page. */
  readonly notice?: string;
}

export function buildLoginViewModel(options: {
  readonly locale: Language;
  readonly stage: LoginStage;
  readonly notice?: string | undefined;
}): LoginViewModel {
  const { locale, stage, notice } = options;
  const texts = textsIn(loginStageTexts[stage], locale);
  return {
    locale,
    stage,
    ...textsIn(loginPageTexts, locale),
    ...texts,
    // A notice knows what happened; the summary only guesses.
    summary: stage === 'failed' && notice ? '' : texts.summary,
    ...(notice ? { notice } : {}),
  };
}

export function loginNotice(notice: LoginNotice, language: Language): string {
  return loginNoticeTexts[notice][language];
}

/** Nothing to say to somebody who signed out, or who was never signed in. */
export function signedOutNotice(reason: SignedOutReason, language: Language): string | undefined {
  if (reason === 'no-session' || reason === 'signed-out') return undefined;
  return loginNotice(reason, language);
}
