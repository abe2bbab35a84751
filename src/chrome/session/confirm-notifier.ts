import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { Unsubscribe } from '../../common/signal.ts';
import type { NotificationPresenter } from '../../platform/index.ts';
import type { ChromeConfirmBroker } from './confirm-broker.ts';
import type { ChromeOperations } from './operations.ts';
import { chromeConfirmNoticeText, chromeHandoffNoticeText, type NoticeText } from './texts.ts';

export interface ChromeConfirmNotifierOptions {
  readonly broker: Pick<ChromeConfirmBroker, 'onAsk'>;
  readonly operations: Pick<ChromeOperations, 'onHandoff'>;
  readonly show: NotificationPresenter;
  readonly locale: () => Language;
  /** Returns true if the user sees the app's window, which shows the question. */
  readonly inFront: () => boolean;
  readonly openSession: (sessionId: string) => void;
  readonly log: Log;
}

/** Notifies a user who does not look at the app that the agent is waiting for them. */
export function createChromeConfirmNotifier(options: ChromeConfirmNotifierOptions): Unsubscribe {
  const { broker, operations, show, locale, inFront, openSession, log } = options;

  function notify(text: NoticeText, sessionId: string): void {
    if (inFront()) return;
    const supported = show(
      text,
      () => openSession(sessionId),
      (outcome) => {
        if (outcome.shown) return;
        log(`confirmation notification not shown by the system: ${outcome.error}`);
      },
    );
    if (!supported) log('confirmation notification not supported on this system');
  }

  const stops = [
    broker.onAsk(({ kind, sessionId }) =>
      notify(chromeConfirmNoticeText(kind, locale()), sessionId),
    ),
    operations.onHandoff((sessionId) => notify(chromeHandoffNoticeText(locale()), sessionId)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
