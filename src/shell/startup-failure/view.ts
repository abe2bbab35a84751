import type { Language } from '../../common/language.ts';
import type { STARTUP_FAILURE_KINDS } from '../channels.ts';

export type StartupFailureKind = (typeof STARTUP_FAILURE_KINDS)[number];

/** What the page draws: every text of it in the person's language. */
export interface StartupFailureViewModel {
  readonly locale: Language;
  readonly kind: StartupFailureKind;
  readonly title: string;
  readonly summary: string;
  readonly hint?: string;
  /** Only when the page comes back after a retry. */
  readonly retriedNotice?: string;
  readonly detailsLabel: string;
  readonly details: { readonly message: string; readonly logTail: readonly string[] };
  readonly actions: {
    readonly retry: StartupFailureActionLabel;
    readonly exportDiagnostics: StartupFailureActionLabel;
    readonly quit: StartupFailureActionLabel;
  };
  readonly actionFailedNotice: string;
}

export interface StartupFailureActionLabel {
  readonly label: string;
  readonly busyLabel: string;
}
