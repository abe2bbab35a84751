import type { Bilingual, Language } from '../../common/language.ts';
import { type HarnessSnapshot, latestHarnessAttemptLogs } from '../../harness/index.ts';
import { failureSummaries, failureTexts } from '../texts.ts';
import type { StartupFailureKind, StartupFailureViewModel } from './view.ts';

export type { StartupFailureViewModel };

/** The code alone also stands for other limits of the system. */
const FULL_DISK = /ENOSPC: no space left/;

export interface StartupFailureCause {
  readonly kind: StartupFailureKind;
  readonly message: string;
  readonly logs: readonly string[];
}

const LOG_TAIL_LINES = 40;
/** A page full of longer ones takes seconds to open. */
const LOG_LINE_LENGTH = 2_000;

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
  const hint = hintOf(cause, locale);
  return {
    locale,
    kind: cause.kind,
    title: say(failureTexts.title),
    summary: say(failureSummaries[cause.kind]),
    ...(hint === undefined ? {} : { hint }),
    ...(retried ? { retriedNotice: say(failureTexts.retried) } : {}),
    detailsLabel: say(failureTexts.details),
    details: {
      message: cause.message,
      logTail: cause.logs.slice(-LOG_TAIL_LINES).map((line) => line.slice(0, LOG_LINE_LENGTH)),
    },
    actions: {
      retry: {
        label: say(failureTexts.retry),
        busyLabel: say(failureTexts.retrying),
      },
      exportDiagnostics: {
        label: say(failureTexts.exportDiagnostics),
        busyLabel: say(failureTexts.exporting),
      },
      quit: { label: say(failureTexts.quit), busyLabel: say(failureTexts.quitting) },
    },
    actionFailedNotice: say(failureTexts.actionFailed),
  };
}

function hintOf({ kind, message }: StartupFailureCause, locale: Language): string | undefined {
  if (kind === 'backup-refused') return secondOfThreeLines(message);
  return FULL_DISK.test(message) ? failureTexts.fullDisk[locale] : undefined;
}

/** A refused backup says in three lines what happened, why, and where; the second helps a person. */
function secondOfThreeLines(message: string): string | undefined {
  const lines = message
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  return lines.length >= 3 ? lines[1] : undefined;
}
