import type { Bilingual, Language } from '../common/language.ts';
import { type HarnessSnapshot, latestHarnessAttemptLogs } from '../harness/index.ts';
import type { STARTUP_FAILURE_KINDS } from './channels.ts';
import { failureSummaries, failureTexts } from './texts.ts';

export type StartupFailureKind = (typeof STARTUP_FAILURE_KINDS)[number];

export interface StartupFailureCause {
  readonly kind: StartupFailureKind;
  readonly message: string;
  readonly logs: readonly string[];
}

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
    readonly quit: StartupFailureActionLabel;
  };
  readonly actionFailedNotice: string;
}

export interface StartupFailureActionLabel {
  readonly label: string;
  readonly busyLabel: string;
}

const LOG_TAIL_LINES = 40;

/** What the harness prints when its profile cannot be read. */
const PROFILE_CONFIG_EVIDENCE = [
  /Package:\s+cordis:include\b/,
  /YAMLException/,
  /failed to parse overlay/i,
];

export function classifyRuntimeFailure(snapshot: HarnessSnapshot): StartupFailureCause {
  const { message, logs, failureReason, url } = snapshot;
  return { kind: kindOf(), message, logs };

  function kindOf(): StartupFailureKind {
    if (failureReason === 'backup-refused' || failureReason === 'startup-timeout') {
      return failureReason;
    }
    // A harness that was ready had read its profile. What it printed since comes from its tools.
    const evidence = url ? '' : [message, ...latestHarnessAttemptLogs(logs)].join('\n');
    if (PROFILE_CONFIG_EVIDENCE.some((pattern) => pattern.test(evidence))) return 'profile-config';
    return failureReason ?? 'unknown';
  }
}

export function buildStartupFailureViewModel(options: {
  readonly cause: StartupFailureCause;
  readonly locale: Language;
  readonly productName: string;
  readonly retried: boolean;
}): StartupFailureViewModel {
  const { cause, locale, productName, retried } = options;
  const say = (text: Bilingual) => text[locale].replaceAll('{product}', () => productName);
  const hint = cause.kind === 'backup-refused' ? secondOfThreeLines(cause.message) : undefined;
  return {
    locale,
    kind: cause.kind,
    title: say(failureTexts.title),
    summary: say(failureSummaries[cause.kind]),
    ...(hint === undefined ? {} : { hint }),
    ...(retried ? { retriedNotice: say(failureTexts.retried) } : {}),
    detailsLabel: say(failureTexts.details),
    details: { message: cause.message, logTail: cause.logs.slice(-LOG_TAIL_LINES) },
    actions: {
      retry: {
        label: say(failureTexts.retry),
        busyLabel: say(failureTexts.retrying),
      },
      quit: { label: say(failureTexts.quit), busyLabel: say(failureTexts.quitting) },
    },
    actionFailedNotice: say(failureTexts.actionFailed),
  };
}

/** A refused backup says in three lines what happened, why, and where; the second helps a person. */
function secondOfThreeLines(message: string): string | undefined {
  const lines = message
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  return lines.length >= 3 ? lines[1] : undefined;
}
