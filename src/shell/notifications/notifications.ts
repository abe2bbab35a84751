import { describeError } from '../../common/errors.ts';
import type { PagePush } from '../../common/page-channel.ts';
import type { Basics } from '../basics.ts';
import {
  automationRequests,
  openAutomationSession,
  openQuestionSession,
  questionRequests,
} from '../channels.ts';
import type { AppContext } from '../context.ts';
import { harnessLocale } from '../preferences.ts';
import { type AutomationNotifier, createAutomationNotifier } from './automation-notifier.ts';
import { createNotificationPresenter } from './presenter.ts';
import { createQuestionNotifier, type QuestionNotifier } from './question-notifier.ts';

/** What the agent has to tell a person who may look elsewhere. */
export interface AgentNotifications {
  readonly automation: AutomationNotifier;
  readonly question: QuestionNotifier;
  /** From now on the agent's page can ask for the sessions that people want to see. */
  register(basics: Basics): void;
}

export function createAgentNotifications(app: AppContext): AgentNotifications {
  const { platform, log } = app;

  /** Before the harness is ready nothing happens; its page asks by itself once it is there. */
  async function reveal(notice: PagePush<[]>, kind: string): Promise<void> {
    if (!app.harness.url) return;
    try {
      await app.window.openHarness('user');
      app.window.push(notice);
    } catch (error) {
      const reason = describeError(error);
      log(`[desktop] could not open the window for ${kind} notification: ${reason}`);
    }
  }

  const common = {
    show: createNotificationPresenter(platform.notifications),
    locale: () => harnessLocale(app),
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
    shouldNotify: ({ kind }) => kind !== 'completed' || !app.window.current?.focused,
  });

  return Object.freeze<AgentNotifications>({
    automation,
    question,
    register({ requests }) {
      requests.handle(automationRequests.takePendingSession, automation.takePendingSession);
      requests.handle(questionRequests.takePendingSession, question.takePendingSession);
    },
  });
}
