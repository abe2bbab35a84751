import { errorClassOf } from '../../common/errors.ts';
import type { Bilingual, Language } from '../../common/language.ts';
import type { DesktopWindow, NotificationPresenter } from '../../platform/index.ts';
import { AgentTabService, type AgentTabServiceOptions } from './agent-tab-service.ts';
import { handoffBodies, handoffTitle, hiddenWindowNotice } from './texts.ts';

export interface DesktopAgentTabsOptions
  extends Pick<
    AgentTabServiceOptions,
    'guests' | 'clipboards' | 'siteRules' | 'highRisk' | 'protectedUrls' | 'log'
  > {
  readonly window: () => DesktopWindow | undefined;
  readonly locale: () => Language;
  readonly showNotification: NotificationPresenter;
  /** Shows the main window with the agent's page. */
  readonly openHarness: () => Promise<void>;
}

/** Minimum time between two notifications about the hidden window. */
const NOTICE_INTERVAL_MS = 30_000;

/**
 * Creates the agent's tabs in the main window, with notifications for a user who does not see it.
 */
export function createDesktopAgentTabs(options: DesktopAgentTabsOptions): AgentTabService {
  const { window, locale, showNotification, openHarness, log } = options;

  function show({ title, body }: { readonly title: Bilingual; readonly body: Bilingual }): boolean {
    const language = locale();
    const reveal = () =>
      void openHarness().catch((error: unknown) => {
        log('could not restore the window from a notification', errorClassOf(error));
      });
    const text = { title: title[language], body: body[language] };
    return showNotification(text, reveal, ({ shown }) => {
      if (!shown) log('a notification was not shown');
    });
  }

  return new AgentTabService({
    ...options,
    windowHidden: () => isAgentHostWindowHidden(window()),
    windowFocused: () => !isAgentHostWindowHidden(window()) && window()?.focused === true,
    onWindowHidden: createAgentWindowNotice(() => show(hiddenWindowNotice)),
    notifyHandoff({ reason }) {
      if (show({ title: handoffTitle, body: handoffBodies[reason] })) return;
      log('handoff notification not supported on this system');
    },
  });
}

/** Returns true if the window's pages do not render. */
export function isAgentHostWindowHidden(window: DesktopWindow | undefined): boolean {
  return !window || window.destroyed || window.minimized || !window.visible;
}

/** Returns a function that shows the notification, unless it was shown a moment ago. */
export function createAgentWindowNotice(show: () => boolean, now = () => performance.now()) {
  let shownAt = Number.NEGATIVE_INFINITY;
  return () => {
    const time = now();
    if (time - shownAt >= NOTICE_INTERVAL_MS && show()) shownAt = time;
  };
}
