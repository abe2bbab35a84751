import type { Language } from '../../common/language.ts';
import type { STARTUP_FAILURE_KINDS } from '../page-api.ts';

export type StartupFailureKind = (typeof STARTUP_FAILURE_KINDS)[number];

/** Texts of the startup failure page, in the user's language. */
export interface StartupFailureViewModel {
  readonly locale: Language;
  readonly kind: StartupFailureKind;
  readonly title: string;
  readonly summary: string;
  readonly hint?: string;
  /** Present if the page is shown again after a retry. */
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
