import { join } from 'node:path';
import { type SessionManager, signedInUserId } from '../../account/index.ts';
import {
  type AgentBrowserLifecycleEvent,
  type BrowserGuests,
  browserIdentityOf,
  createAgentBrowserRpcServer,
  createDesktopAgentTabs,
  createSidebarBrowser,
  registerAgentBrowserIpcHandlers,
  registerBrowserIpcHandlers,
} from '../../browser/index.ts';
import { describeError, errorClassOf } from '../../common/errors.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { BROWSER_SETTINGS_FOLDER } from '../../harness/index.ts';
import {
  type AgentBrowserLog,
  type AgentClipboards,
  answerSiteRulesRequest,
  type BrowserChoiceStore,
  createAgentBrowserLog,
  createAgentClipboards,
  createBrowserChoiceStore,
  createHighRiskSettingsStore,
  createSiteRuleStore,
  type HighRiskSettingsStore,
  registerBrowserChoiceIpcHandlers,
  registerHighRiskIpcHandlers,
  registerSiteRulesIpcHandlers,
  type SettingsOwner,
  type SiteRuleStore,
} from '../../page-automation/index.ts';
import type { AppServices } from '../app-services.ts';
import { createNotificationPresenter } from '../notifications/presenter.ts';
import { ravkHomePath } from '../paths.ts';
import { startOptionalServer } from './optional-server.ts';

/**
 * Settings for the agent's use of a browser, including the user's own. Each store is the only owner
 * of its file.
 */
export interface BrowserSettings {
  readonly siteRules: SiteRuleStore;
  readonly highRisk: HighRiskSettingsStore;
  readonly browserChoice: BrowserChoiceStore;
}

export interface AgentBrowser extends BrowserSettings {
  /** Called before the agent's tabs handle the event. */
  onLifecycle(listener: (event: AgentBrowserLifecycleEvent) => void): Unsubscribe;
  readonly clipboards: AgentClipboards;
}

/** Starts the built-in browser and the settings for it. */
export async function startAgentBrowser(services: AppServices): Promise<AgentBrowser> {
  const log = createAgentBrowserLog((line) => services.log(`[browser-use] ${line}`));
  const settings = startBrowserSettings(services, log);
  const guests = startSidebarBrowser(services);
  const lifecycle = createSignal<[AgentBrowserLifecycleEvent]>((error) =>
    log('a lifecycle listener failed', errorClassOf(error)),
  );
  const clipboards = createAgentClipboards(log);
  lifecycle.subscribe((event) => {
    if (event.event === 'session-ended') clipboards.forget(event.sessionId);
  });
  const forgetClipboards = async () => clipboards.forgetAll();
  services.account.addSessionListener({
    signOutStep: "forgetting the agent's clipboards",
    // If the last session has expired, there was no sign-out.
    onSignIn: forgetClipboards,
    onSignedOut: forgetClipboards,
  });
  const onLifecycle = lifecycle.emit;
  await startAgentTabs(services, { ...settings, guests, clipboards, onLifecycle, log });
  return { ...settings, clipboards, onLifecycle: lifecycle.subscribe };
}

function startBrowserSettings(services: AppServices, log: AgentBrowserLog): BrowserSettings {
  const { requests, window, account } = services;
  const { session } = account;
  const page = { requests, push: window.push };
  const options = {
    directory: join(ravkHomePath(services), BROWSER_SETTINGS_FOLDER),
    owner: () => browserRulesOwner(session),
    log,
  };
  const siteRules = createSiteRuleStore(options);
  const highRisk = createHighRiskSettingsStore(options);
  const browserChoice = createBrowserChoiceStore(options);
  registerSiteRulesIpcHandlers(page, siteRules);
  registerHighRiskIpcHandlers(page, highRisk);
  registerBrowserChoiceIpcHandlers(page, browserChoice);

  const followOwner = () => {
    for (const store of [siteRules, highRisk, browserChoice]) store.ownerChanged();
    // Reading the settings also logs them.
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

/** Starts the built-in browser's pages, which the agent's page shows in its sidebar. */
function startSidebarBrowser(services: AppServices): BrowserGuests {
  const { platform, harness, window, requests, account, log } = services;
  const { session } = account;
  const guests = createSidebarBrowser({
    platform,
    async openGuest(options) {
      const { current } = window;
      if (!current) throw new Error('desktop browser: there is no window');
      return current.openGuest(options);
    },
    protectedUrls: harness.serviceUrls,
  });
  registerBrowserIpcHandlers({ requests, guests });
  account.addSessionListener({
    signOutStep: 'forgetting the sidebar browser data',
    onSignedOut: () => guests.signOut(),
  });

  const adopt = () =>
    void guests.adoptIdentity(browserIdentityOf(session.getState())).catch((error: unknown) => {
      const reason = describeError(error);
      log(`[browser] adopting the signed-in user's browser storage failed: ${reason}`);
    });
  const adoptUser = () => {
    if (session.getState().status === 'signed-in') adopt();
  };
  session.subscribe(adoptUser);
  // Repeated when a harness is ready, because a full disk may have prevented it before.
  harness.onPhase((phase) => phase === 'ready' && adoptUser());
  // If the session cannot be read, the browser keeps its logins until a user signs in.
  if (!session.isUnreadable()) adopt();
  return guests;
}

/** Starts the tabs that the agent controls, and the server for its commands. */
async function startAgentTabs(
  services: AppServices,
  {
    guests,
    clipboards,
    siteRules,
    highRisk,
    browserChoice,
    onLifecycle,
    log,
  }: BrowserSettings & {
    readonly guests: BrowserGuests;
    readonly clipboards: AgentClipboards;
    readonly onLifecycle: (event: AgentBrowserLifecycleEvent) => void;
    readonly log: AgentBrowserLog;
  },
): Promise<void> {
  const { harness, window, requests, quitSteps, locale } = services;
  const agentTabs = createDesktopAgentTabs({
    guests,
    clipboards,
    siteRules,
    highRisk,
    protectedUrls: harness.serviceUrls,
    window: () => window.current,
    locale,
    showNotification: createNotificationPresenter(services),
    async openHarness() {
      if (harness.url) await window.openHarness();
    },
    log,
  });
  registerAgentBrowserIpcHandlers({ requests, agentTabs });
  harness.onPhase((phase) => void agentTabs.harnessChanged(phase));

  const server = createAgentBrowserRpcServer({
    handle: (request, signal) => agentTabs.handle(request, signal),
    async lifecycle(event) {
      onLifecycle(event);
      await agentTabs.lifecycle(event);
    },
    siteRules: (request) => answerSiteRulesRequest(siteRules, request),
    choice: browserChoice.get,
    log,
  });
  harness.addServices(() => ({ agentBrowser: server.info }));
  quitSteps.parallel.push(async () => {
    await agentTabs.closeAll();
    await server.stop();
  });
  await startOptionalServer(server.start, 'the agent browser RPC did not start', log);
}
