import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import { type AutomationNotification, isTaskSession } from '../../harness/index.ts';
import type { ShowNotification } from '../../platform/index.ts';
import { automationNotificationText } from './texts.ts';

/** Tells a person how their automations went. */
export interface AutomationNotifier {
  notify(notification: AutomationNotification): void;
  /** The session of the last one that was clicked, once. */
  takePendingSession(): string | null;
}

export interface NotifierOptions {
  readonly show: ShowNotification;
  readonly locale: () => Language;
  /** Brings the agent's page forward, which then asks for what it is to open. */
  readonly reveal: () => void;
  readonly log: Log;
}

export function createAutomationNotifier(options: NotifierOptions): AutomationNotifier {
  const { show, locale, reveal, log } = options;
  let pending: string | null = null;

  return Object.freeze<AutomationNotifier>({
    notify(notification) {
      const { outcome, sessionId } = notification;
      const say = (what: string, why = '') =>
        log(`[desktop] automation notification ${what} (${outcome})${why}`);
      const supported = show(
        automationNotificationText(notification, locale()),
        () => {
          pending = isTaskSession(sessionId) ? sessionId : null;
          say('clicked');
          reveal();
        },
        (result) =>
          result.shown ? say('shown') : say('not shown by the system', `: ${result.error}`),
      );
      if (!supported) say('not supported on this system');
    },
    takePendingSession() {
      const session = pending;
      pending = null;
      return session;
    },
  });
}
