import { join } from 'node:path';
import { type SessionManager, signedInUserId } from '../account/index.ts';
import {
  type AgentBrowserLog,
  type BrowserGuests,
  browserIdentityOf,
  createAgentBrowserLog,
  createBrowserChoiceStore,
  createHighRiskSettingsStore,
  createSidebarBrowser,
  createSiteRuleStore,
  registerBrowserChoiceIpcHandlers,
  registerBrowserIpcHandlers,
  registerHighRiskIpcHandlers,
  registerSiteRulesIpcHandlers,
  type SettingsOwner,
} from '../browser/index.ts';
import { describeError } from '../common/errors.ts';
import type { Basics } from './basics.ts';
import type { AppContext } from './context.ts';
import { ravkHomePath } from './preferences.ts';

/** The browser that the agent uses, and what the person lets it do there. */
export function startAgentBrowser(app: AppContext, basics: Basics): void {
  const log = createAgentBrowserLog((line) => basics.log(`[browser-use] ${line}`));
  startBrowserSettings(app, basics, log);
  startSidebarBrowser(app, basics);
}

function startBrowserSettings(app: AppContext, basics: Basics, log: AgentBrowserLog) {
  const { session } = basics;
  const options = {
    directory: join(ravkHomePath(app), '.desktop-browser'),
    owner: () => browserRulesOwner(session),
    log,
  };
  const siteRules = createSiteRuleStore(options);
  const highRisk = createHighRiskSettingsStore(options);
  const browserChoice = createBrowserChoiceStore(options);
  registerSiteRulesIpcHandlers(basics, siteRules);
  registerHighRiskIpcHandlers(basics, highRisk);
  registerBrowserChoiceIpcHandlers(basics, browserChoice);

  const followOwner = () => {
    for (const store of [siteRules, highRisk, browserChoice]) store.ownerChanged();
    // The log tells which settings are in effect whenever they are read.
    void highRisk.get();
  };
  session.subscribe(followOwner);
  followOwner();
  return { siteRules, highRisk, browserChoice };
}

function browserRulesOwner(session: SessionManager): SettingsOwner | undefined {
  const userId = signedInUserId(session);
  return userId ? { userId, organizationId: session.getOrganizationId() } : undefined;
}

/** The web pages that the agent's page shows. */
function startSidebarBrowser(app: AppContext, { session, requests, log }: Basics): BrowserGuests {
  const guests = createSidebarBrowser({
    platform: app.platform,
    async openGuest(options) {
      const { current } = app.window;
      if (!current) throw new Error('desktop browser: there is no window');
      return current.openGuest(options);
    },
    protectedUrls: app.harness.serviceUrls,
  });
  registerBrowserIpcHandlers({ requests, guests });
  app.account.accompany({ forget: () => guests.signOut() });

  const adopt = () =>
    void guests.adoptIdentity(browserIdentityOf(session.getState())).catch((error: unknown) => {
      const reason = describeError(error);
      log(`[browser] adopting the signed-in user's browser storage failed: ${reason}`);
    });
  session.subscribe(({ status }) => {
    if (status === 'signed-in') adopt();
  });
  adopt();
  return guests;
}
