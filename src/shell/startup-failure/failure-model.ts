import { type Bilingual, fillIn, type Language } from '../../common/language.ts';
import { type HarnessSnapshot, latestHarnessAttemptLogs } from '../../harness/index.ts';
import { failureSummaries, failureTexts } from '../texts.ts';
import type { StartupFailureKind, StartupFailureViewModel } from './view.ts';

export type { StartupFailureViewModel };

/** The error code alone can also mean another limit of the system. */
const FULL_DISK = /ENOSPC: no space left/;

export interface StartupFailureCause {
  readonly kind: StartupFailureKind;
  readonly message: string;
  readonly logs: readonly string[];
}

const LOG_TAIL_LINES = 40;
/** A page full of longer lines takes seconds to open. */
const LOG_LINE_LENGTH = 2_000;

/** Output of a harness that cannot read its profile. */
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
    // A harness that was ready had read its profile. Later output comes from its tools.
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
  const textOf = (text: Bilingual) => fillIn(text[locale], { product: productName });
  const hint = hintOf(cause, locale);
  return {
    locale,
    kind: cause.kind,
    title: textOf(failureTexts.title),
    summary: textOf(failureSummaries[cause.kind]),
    ...(hint === undefined ? {} : { hint }),
    ...(retried ? { retriedNotice: textOf(failureTexts.retried) } : {}),
    detailsLabel: textOf(failureTexts.details),
    details: {
      message: cause.message,
      logTail: cause.logs.slice(-LOG_TAIL_LINES).map((line) => line.slice(0, LOG_LINE_LENGTH)),
    },
    actions: {
      retry: {
        label: textOf(failureTexts.retry),
        busyLabel: textOf(failureTexts.retrying),
      },
      exportDiagnostics: {
        label: textOf(failureTexts.exportDiagnostics),
        busyLabel: textOf(failureTexts.exporting),
      },
      quit: { label: textOf(failureTexts.quit), busyLabel: textOf(failureTexts.quitting) },
    },
    actionFailedNotice: textOf(failureTexts.actionFailed),
  };
}

function hintOf({ kind, message }: StartupFailureCause, locale: Language): string | undefined {
  if (kind === 'backup-refused') return secondOfThreeLines(message);
  return FULL_DISK.test(message) ? failureTexts.fullDisk[locale] : undefined;
}

/**
 * Returns the reason of a refused backup. Its message has three lines: what happened, why, and
 * where.
 */
function secondOfThreeLines(message: string): string | undefined {
  const lines = message
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  return lines.length >= 3 ? lines[1] : undefined;
}
