import { describeError } from '../../common/errors.ts';
import type { PagePush } from '../../common/page-channel.ts';
import {
  automationRequests,
  openAutomationSession,
  openQuestionSession,
  questionRequests,
} from '../channels.ts';
import type { House } from '../house.ts';
import { createAutomationNotifier } from './automation-notifier.ts';
import { createNotificationPresenter } from './presenter.ts';
import { createQuestionNotifier } from './question-notifier.ts';

/** What the agent has to tell a person who may look elsewhere. */
export function startAgentNotifications(house: House): void {
  const { platform, harness, window, requests, locale, log } = house;

  /** Before the harness is ready nothing happens; its page asks by itself once it is there. */
  async function reveal(notice: PagePush<[]>, kind: string): Promise<void> {
    if (!harness.url) return;
    try {
      await window.openHarness();
      window.push(notice);
    } catch (error) {
      const reason = describeError(error);
      log(`[desktop] could not open the window for ${kind} notification: ${reason}`);
    }
  }

  const common = {
    show: createNotificationPresenter(platform.notifications),
    locale,
    log,
  };
  const automation = createAutomationNotifier({
    ...common,
    reveal: () => void reveal(openAutomationSession, 'an automation'),
  });
  const question = createQuestionNotifier({
    ...common,
    reveal: () => void reveal(openQuestionSession, 'a question'),
    // Whoever has the window before them sees the reply there.
    shouldNotify: ({ kind }) => kind !== 'completed' || !window.current?.focused,
  });

  harness.onAutomation((notification) => automation.notify(notification));
  harness.onQuestion((notification) => question.notify(notification));
  requests.handle(automationRequests.takePendingSession, automation.takePendingSession);
  requests.handle(questionRequests.takePendingSession, question.takePendingSession);
}
