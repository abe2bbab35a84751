import { type Language, textsIn } from '../common/language.ts';
import type { SignedOutReason } from './session.ts';
import { loginNoticeTexts, loginPageTexts, loginStageTexts } from './texts.ts';

export type LoginStage =
  /** No sign-in is running. */
  | 'start'
  /** A sign-in is running in the browser. */
  | 'waiting'
  /**
   * A sign-in is running, but the system browser could not be opened. The user has to copy the
   * link.
   */
  | 'unopened'
  /** The last sign-in was not completed. */
  | 'failed';

export type LoginNotice = keyof typeof loginNoticeTexts;

/** Content of the sign-in page, with all texts in the user's language. */
export interface LoginViewModel {
  readonly locale: Language;
  readonly stage: LoginStage;
  readonly heading: string;
  readonly summary: string;
  /** Empty while a sign-in is running, because the page then has no such button. */
  readonly primaryLabel: string;
  readonly primaryBusyLabel: string;
  readonly cancelLabel: string;
  /** Empty unless a sign-in is running. */
  readonly copyLinkLabel: string;
  readonly copiedNotice: string;
  readonly copyFailedNotice: string;
  /** Shown if the page has no global `ravkLogin`. */
  readonly bridgeMissingNotice: string;
  /** Tells the user why they are back on this page. */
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
    // The notice gives the exact reason, and the summary only a general one.
    summary: stage === 'failed' && notice ? '' : texts.summary,
    ...(notice ? { notice } : {}),
  };
}

export function loginNotice(notice: LoginNotice, language: Language): string {
  return loginNoticeTexts[notice][language];
}

/** Returns undefined if the user signed out or was never signed in. */
export function signedOutNotice(reason: SignedOutReason, language: Language): string | undefined {
  if (reason === 'no-session' || reason === 'signed-out') return undefined;
  return loginNotice(reason, language);
}
