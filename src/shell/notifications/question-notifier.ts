import type { QuestionNotification } from '../../harness/index.ts';
import type { NotifierOptions } from './automation-notifier.ts';
import { questionNotificationContent } from './texts.ts';

/** Shows a notification when a session has a question for the user or has replied. */
export interface QuestionNotifier {
  notify(notification: QuestionNotification): void;
  /** Opens a session without a notification. */
  openSession(sessionId: string): void;
  /** Returns the next session to open, in the order of the requests, or null. */
  takePendingSession(): string | null;
}

const MAX_KEYS = 1024;

export function createQuestionNotifier(
  options: NotifierOptions & {
    readonly shouldNotify: (notification: QuestionNotification) => boolean;
  },
): QuestionNotifier {
  const { show, locale, shouldNotify, reveal, log } = options;
  const pending: string[] = [];
  const seen = new Set<string>();

  /** Returns true if the harness has already sent this notification. */
  function isRepeated({ sessionId, requestId, kind = 'question' }: QuestionNotification): boolean {
    if (requestId === undefined) return false;
    const key = `${sessionId}:${kind}:${requestId}`;
    if (seen.has(key)) return true;
    seen.add(key);
    const [oldest = ''] = seen;
    if (seen.size > MAX_KEYS) seen.delete(oldest);
    return false;
  }

  function openSession(sessionId: string): void {
    pending.push(sessionId);
    reveal();
  }

  return Object.freeze<QuestionNotifier>({
    notify(notification) {
      if (isRepeated(notification) || !shouldNotify(notification)) return;
      const logResult = (what: string) => log(`[desktop] question notification ${what}`);
      const supported = show(
        questionNotificationContent(notification, locale()),
        () => openSession(notification.sessionId),
        (result) =>
          result.shown
            ? logResult('show event received; display depends on system settings')
            : logResult(`not shown by the system: ${result.error}`),
      );
      if (!supported) logResult('not supported on this system');
    },
    openSession,
    takePendingSession: () => pending.shift() ?? null,
  });
}
