import type { Bilingual, Language } from '../common/language.ts';
import type { HarnessSnapshot } from '../harness/snapshot.ts';
import type { STARTUP_FAILURE_KINDS } from './channels.ts';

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
  const { message, logs, failureReason } = snapshot;
  return { kind: kindOf(), message, logs };

  function kindOf(): StartupFailureKind {
    if (failureReason === 'backup-refused' || failureReason === 'startup-timeout') {
      return failureReason;
    }
    const evidence = [message, ...logs].join('\n');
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
    title: say(COPY.title),
    summary: say(SUMMARIES[cause.kind]),
    ...(hint === undefined ? {} : { hint }),
    ...(retried ? { retriedNotice: say(COPY.retried) } : {}),
    detailsLabel: say(COPY.details),
    details: { message: cause.message, logTail: cause.logs.slice(-LOG_TAIL_LINES) },
    actions: {
      retry: { label: say(COPY.retry), busyLabel: say(COPY.retrying) },
      quit: { label: say(COPY.quit), busyLabel: say(COPY.quitting) },
    },
    actionFailedNotice: say(COPY.actionFailed),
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

const SUMMARIES: Readonly<Record<StartupFailureKind, Bilingual>> = {
  'backup-refused': {
    zh: '升级前需要先备份你的会话和设置，但备份没有完成，所以暂停了启动。你的数据没有被改动。',
    en: 'Your sessions and settings have to be backed up before this upgrade, and the backup did not finish, so startup was paused. Your data has not been changed.',
  },
  'startup-timeout': {
    zh: '{product} 启动时间过长，已停止等待。电脑可能正忙，请稍等片刻后点「重试」。',
    en: '{product} took too long to start, so it stopped waiting. Your computer may be busy; wait a moment, then retry.',
  },
  'harness-exit': {
    zh: '{product} 的后台服务意外退出了。点「重试」通常可以恢复；如果反复出现，请联系管理员。',
    en: "{product}'s background service stopped unexpectedly. Retrying usually fixes this; if it keeps happening, contact your administrator.",
  },
  'renderer-crash': {
    zh: '{product} 的窗口反复出错，已停止自动刷新。点「重试」会重新加载窗口。',
    en: "{product}'s window kept failing, so it stopped reloading it. Retry to reload the window.",
  },
  'frontend-boot': {
    zh: '{product} 的界面没能加载完成。点「重试」会重新启动。',
    en: "{product}'s interface did not finish loading. Retry to start it again.",
  },
  'profile-config': {
    zh: '{product} 的工作配置已损坏，无法自行修复。请联系管理员，并把下方「详情」中的内容发给他。',
    en: "{product}'s work configuration is damaged and cannot be repaired here. Contact your administrator and send them what is under Details.",
  },
  unknown: {
    zh: '{product} 没能启动。点「重试」再试一次；如果仍然失败，请联系管理员。',
    en: "{product} couldn't start. Retry; if it still fails, contact your administrator.",
  },
};

const COPY = {
  title: { zh: '{product} 没能启动', en: "{product} couldn't start" },
  retried: { zh: '重试后仍然没有成功。', en: 'Retrying did not fix it.' },
  details: { zh: '详情', en: 'Details' },
  retry: { zh: '重试', en: 'Retry' },
  retrying: { zh: '正在重试…', en: 'Retrying…' },
  quit: { zh: '退出', en: 'Quit' },
  quitting: { zh: '正在退出…', en: 'Quitting…' },
  actionFailed: {
    zh: '操作没有开始，请再试一次；如果仍然不行，请点「退出」后重新打开。',
    en: 'The action did not start. Try again; if it still does not work, quit and reopen the app.',
  },
} as const satisfies Readonly<Record<string, Bilingual>>;
