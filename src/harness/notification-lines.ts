import type { Log } from '../common/log.ts';
import { isOneOf, parseJsonObject } from '../common/records.ts';
import { AUTOMATION_NOTIFY_PREFIX, QUESTION_NOTIFY_PREFIX } from './wire.ts';

const AUTOMATION_OUTCOMES = [
  'failed',
  'approval',
  'succeeded',
  'missing-config',
  'skipped',
  'reasoning-fallback',
] as const;
export type AutomationOutcome = (typeof AUTOMATION_OUTCOMES)[number];

const AUTOMATION_SKIP_REASONS = [
  'previous_run_unfinished',
  'previous_session_archive_failed',
  'create_failed',
  'missing_config',
] as const;
export type AutomationSkipReason = (typeof AUTOMATION_SKIP_REASONS)[number];

/** Reports how a run of an automation ended. */
export type AutomationNotification = {
  /** May be empty. */
  readonly title: string;
  readonly sessionId: string;
} & (
  | { readonly outcome: 'skipped'; readonly reason: AutomationSkipReason }
  | { readonly outcome: Exclude<AutomationOutcome, 'skipped'> }
);

const QUESTION_KINDS = ['question', 'approval', 'completed'] as const;

/** Reports that a session waits for the user, or has replied to them. */
export interface QuestionNotification {
  readonly sessionId: string;
  /** The same id means the same question. */
  readonly requestId?: string;
  /** Default: "question". */
  readonly kind?: (typeof QUESTION_KINDS)[number];
  /** Where the user is expected to respond, if not in the app. */
  readonly via?: 'feishu';
}

const MAX_TITLE_LENGTH = 200;
const TASK_SESSION = /^session-task-[A-Za-z0-9_-]{1,160}$/;
/** Used for automation runs that never got a session. */
const VIRTUAL_SESSION = /^automation-[A-Za-z0-9_-]{1,160}$/;
const OUTCOMES_WITHOUT_SESSION: readonly AutomationOutcome[] = [
  'missing-config',
  'failed',
  'skipped',
];
const QUESTION_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,199}$/;

export function isTaskSession(sessionId: string): boolean {
  return TASK_SESSION.test(sessionId);
}

export interface NotificationHandlers {
  readonly onAutomationNotification?: (notification: AutomationNotification) => void;
  readonly onQuestionNotification?: (notification: QuestionNotification) => void;
}

/**
 * Returns true if the line is a notification, which must not be logged. Calls the handler if it is
 * valid.
 */
export function forwardNotification(
  line: string,
  { onAutomationNotification, onQuestionNotification }: NotificationHandlers,
  log: Log,
): boolean {
  const forward = <Notification extends object>(
    kind: string,
    notification: Notification | 'malformed' | undefined,
    handler: ((notification: Notification) => void) | undefined,
  ): boolean => {
    if (notification === 'malformed') {
      log(`[desktop] ignored a malformed ${kind} notification request`);
    } else if (notification) handler?.(notification);
    return notification !== undefined;
  };
  return (
    forward('question', parseQuestionNotifyLine(line), onQuestionNotification) ||
    forward('automation', parseAutomationNotifyLine(line), onAutomationNotification)
  );
}

/** Returns undefined if the line is not an automation notification. */
export function parseAutomationNotifyLine(
  line: string,
): AutomationNotification | 'malformed' | undefined {
  if (!line.startsWith(AUTOMATION_NOTIFY_PREFIX)) return undefined;
  const { outcome, title, sessionId, reason } =
    parseJsonObject(line.slice(AUTOMATION_NOTIFY_PREFIX.length)) ?? {};
  if (!isOneOf(AUTOMATION_OUTCOMES, outcome)) return 'malformed';
  if (typeof title !== 'string' || title.length > MAX_TITLE_LENGTH) return 'malformed';
  if (typeof sessionId !== 'string') return 'malformed';
  const allowsVirtual = OUTCOMES_WITHOUT_SESSION.includes(outcome);
  const isValidSession =
    isTaskSession(sessionId) || (allowsVirtual && VIRTUAL_SESSION.test(sessionId));
  if (!isValidSession) return 'malformed';

  const run = { title: title.replace(/\p{Cc}/gu, ' ').trim(), sessionId };
  if (outcome !== 'skipped') return reason === undefined ? { ...run, outcome } : 'malformed';
  return isOneOf(AUTOMATION_SKIP_REASONS, reason) ? { ...run, outcome, reason } : 'malformed';
}

/** Returns undefined if the line is not a question notification. */
export function parseQuestionNotifyLine(
  line: string,
): QuestionNotification | 'malformed' | undefined {
  if (!line.startsWith(QUESTION_NOTIFY_PREFIX)) return undefined;
  const { sessionId, requestId, kind, via } =
    parseJsonObject(line.slice(QUESTION_NOTIFY_PREFIX.length)) ?? {};
  if (!isQuestionId(sessionId)) return 'malformed';
  if (requestId !== undefined && !isQuestionId(requestId)) return 'malformed';
  if (kind !== undefined && !isOneOf(QUESTION_KINDS, kind)) return 'malformed';
  if (via !== undefined && (via !== 'feishu' || kind === 'completed')) return 'malformed';
  return {
    sessionId,
    ...(requestId !== undefined && { requestId }),
    ...(kind !== undefined && { kind }),
    ...(via !== undefined && { via }),
  };
}

function isQuestionId(value: unknown): value is string {
  return typeof value === 'string' && QUESTION_ID.test(value);
}
