import type { PagePush } from '../../common/page-channel.ts';
import type { AppServices } from '../app-services.ts';
import {
  automationRequests,
  openAutomationSession,
  openQuestionSession,
  questionRequests,
} from '../page-api.ts';
import { createAutomationNotifier } from './automation-notifier.ts';
import { createNotificationPresenter } from './presenter.ts';
import { createQuestionNotifier, type QuestionNotifier } from './question-notifier.ts';
import { revealAgentPage } from './reveal.ts';

/**
 * Shows the agent's notifications about automations and questions. Returns a function that opens a
 * session.
 */
export function startAgentNotifications(
  services: AppServices,
): Pick<QuestionNotifier, 'openSession'> {
  const { harness, window, requests, locale, log } = services;

  const reveal = (notice: PagePush<[]>, kind: string) =>
    revealAgentPage(services, notice, kind, (line) => log(`[desktop] ${line}`));

  const common = {
    show: createNotificationPresenter(services),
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
    // A user who has the window in focus sees the reply there.
    shouldNotify: ({ kind }) => kind !== 'completed' || !window.current?.focused,
  });

  harness.onAutomation((notification) => automation.notify(notification));
  harness.onQuestion((notification) => question.notify(notification));
  requests.handle(automationRequests.takePendingSession, automation.takePendingSession);
  requests.handle(questionRequests.takePendingSession, question.takePendingSession);
  return question;
}
