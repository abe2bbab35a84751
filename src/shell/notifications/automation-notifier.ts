import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { type AutomationNotification, isTaskSession } from '../../harness/index.ts';
import type { NotificationPresenter } from '../../platform/index.ts';
import { automationNotificationText } from './texts.ts';

/** Shows notifications about the results of the user's automations. */
export interface AutomationNotifier {
  notify(notification: AutomationNotification): void;
  /** Returns the session of the notification that was clicked last, once. */
  takePendingSession(): string | null;
}

export interface NotifierOptions {
  readonly show: NotificationPresenter;
  readonly locale: () => Language;
  /** Shows the agent's page, which then asks for the session to open. */
  readonly reveal: () => void;
  readonly log: Log;
}

export function createAutomationNotifier(options: NotifierOptions): AutomationNotifier {
  const { show, locale, reveal, log } = options;
  let pending: string | null = null;

  return Object.freeze<AutomationNotifier>({
    notify(notification) {
      const { outcome, sessionId } = notification;
      const logResult = (what: string, reason = '') =>
        log(`[desktop] automation notification ${what} (${outcome})${reason}`);
      const supported = show(
        automationNotificationText(notification, locale()),
        () => {
          pending = isTaskSession(sessionId) ? sessionId : null;
          logResult('clicked');
          reveal();
        },
        (result) =>
          result.shown
            ? logResult('shown')
            : logResult('not shown by the system', `: ${result.error}`),
      );
      if (!supported) logResult('not supported on this system');
    },
    takePendingSession() {
      const session = pending;
      pending = null;
      return session;
    },
  });
}
