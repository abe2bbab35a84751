import type { Language } from '../common/language.ts';

export type LoginStage =
  /** Nothing runs. */
  | 'start'
  /** A sign-in runs in the browser. */
  | 'waiting'
  /** The last attempt did not sign in. */
  | 'failed';

/** What the sign-in page draws: every text of it in the person's language. */
export interface LoginViewModel {
  readonly locale: Language;
  readonly stage: LoginStage;
  readonly heading: string;
  readonly summary: string;
  /** Empty in "waiting", where the page has no such button. */
  readonly primaryLabel: string;
  readonly primaryBusyLabel: string;
  readonly cancelLabel: string;
  /** Empty outside "waiting". */
  readonly copyLinkLabel: string;
  readonly copiedNotice: string;
  readonly copyFailedNotice: string;
  /** Shown when the page finds no `ravkLogin`. */
  readonly bridgeMissingNotice: string;
  /** Why the person is back on this page. */
  readonly notice?: string;
}
