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

const MOST_KEYS = 1024;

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
    if (seen.size > MOST_KEYS) seen.delete(oldest);
    return false;
  }

  function openSession(sessionId: string): void {
    pending.push(sessionId);
    reveal();
  }

  return Object.freeze<QuestionNotifier>({
    notify(notification) {
      if (isRepeated(notification) || !shouldNotify(notification)) return;
      const say = (what: string) => log(`[desktop] question notification ${what}`);
      const supported = show(
        questionNotificationContent(notification, locale()),
        () => openSession(notification.sessionId),
        (result) =>
          result.shown
            ? say('show event received; display depends on system settings')
            : say(`not shown by the system: ${result.error}`),
      );
      if (!supported) say('not supported on this system');
    },
    openSession,
    takePendingSession: () => pending.shift() ?? null,
  });
}
