import type { Language } from '../../common/language.ts';
import type { Log } from '../../common/log.ts';
import type { Unsubscribe } from '../../common/signal.ts';
import type { ShowNotification } from '../../platform/index.ts';
import type { ChromeConfirmBroker } from './confirm-broker.ts';
import { chromeConfirmNoticeText } from './texts.ts';

export interface ChromeConfirmNotifierOptions {
  readonly broker: Pick<ChromeConfirmBroker, 'onAsk'>;
  readonly show: ShowNotification;
  readonly locale: () => Language;
  /** Whether the person has the app before them, where the question is. */
  readonly inFront: () => boolean;
  readonly openSession: (sessionId: string) => void;
  readonly log: Log;
}

/** Tells a person who looks elsewhere that the agent waits for their answer. */
export function createChromeConfirmNotifier(options: ChromeConfirmNotifierOptions): Unsubscribe {
  const { broker, show, locale, inFront, openSession, log } = options;
  return broker.onAsk(({ kind, sessionId }) => {
    if (inFront()) return;
    const supported = show(
      chromeConfirmNoticeText(kind, locale()),
      () => openSession(sessionId),
      (outcome) => {
        if (outcome.shown) return;
        log(`confirmation notification not shown by the system: ${outcome.error}`);
      },
    );
    if (!supported) log('confirmation notification not supported on this system');
  });
}
