import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { errorClassOf } from '../../common/errors.ts';
import type { RequestSender } from '../../common/page-channel.ts';
import { createQueue, type Queue } from '../../common/queue.ts';
import type { HarnessSnapshot } from '../../harness/index.ts';
import type {
  AgentBrowserLog,
  AgentClipboards,
  AgentHandoffReason,
  CdpTransport,
  HighRiskSettingsStore,
  SiteRuleStore,
  WriteTarget,
} from '../../page-automation/index.ts';
import {
  AgentBrowserError,
  badRequest,
  DEFAULT_TABLE_PAGE_ROWS,
  HighRiskConfirmations,
  isWriteAction,
} from '../../page-automation/index.ts';
import type { Guest } from '../../platform/index.ts';
import { checkHost } from '../actions/check-host.ts';
import type { BrowserGuests } from '../guests/browser-guests.ts';
import { ACTIONS } from './actions.ts';
import type { AgentBrowserLifecycleEvent, AgentBrowserRequest } from './agent-requests.ts';
import {
  type AgentTab,
  type AgentTabAction,
  type AgentTabHost,
  isTabGone,
  pageLost,
} from './agent-tab.ts';
import { collectBlockedActions } from './blocked-actions.ts';
import { createHighRiskGate, type HighRiskGate } from './high-risk-gate.ts';
import { createHostingDocument, type HostingDocument } from './hosting-document.ts';
import { noWindowError, openTab, type TabOpeningOptions } from './open-tab.ts';
import { AGENT_BROWSER_IPC } from './page-api.ts';
import { siteAccessOf, siteView } from './site-gate.ts';
import { createTabHost } from './tab-host.ts';
import { attach, publishLock, untilAgentHolds } from './tab-lock.ts';
import { createWebviewCdpTransport } from './webview-transport.ts';

export interface AgentTabServiceOptions {
  readonly guests: Pick<BrowserGuests, 'acquire' | 'guestOf' | 'release'>;
  readonly clipboards: Pick<AgentClipboards, 'of'>;
  /** Without rules, every site is unlisted. */
  readonly siteRules?: Pick<SiteRuleStore, 'decide'>;
  /** Without settings, the defaults apply. */
  readonly highRisk?: Pick<HighRiskSettingsStore, 'get'>;
  /** The addresses of the app's own services. */
  readonly protectedUrls: () => readonly string[];
  readonly log: AgentBrowserLog;
  /** Returns true if the main window is minimized or hidden, so that its pages do not render. */
  readonly windowHidden?: () => boolean;
  /** Returns whether the user works in the main window. */
  readonly windowFocused?: () => boolean;
  readonly onWindowHidden?: () => void;
  readonly notifyHandoff?: (handoff: {
    readonly sessionId: string;
    readonly reason: AgentHandoffReason;
  }) => void;
  readonly cdpTransport?: (guest: Guest) => CdpTransport;
  readonly limits?: Partial<typeof DEFAULT_LIMITS>;
}

const DEFAULT_LIMITS = {
  /** Number of sessions that can have a tab at the same time. */
  maxTabs: 3,
  /** Time between an input and the next look at the page. */
  settleMs: 300,
  snapshotMaxChars: 60_000,
  tablePageRows: DEFAULT_TABLE_PAGE_ROWS,
  navigationTimeoutMs: 45_000,
  commandTimeoutMs: 15_000,
  /** Timeout for the user to pause before an action begins. Their own clicks count meanwhile. */
  userPauseTimeoutMs: 45_000,
  /** Timeout for the document that shows tabs, and for a new tab in it. */
  attachTimeoutMs: 10_000,
};

/** State of one agent session. */
interface SessionState {
  tab: AgentTab | undefined;
  /** Runs the session's requests one after another. */
  readonly requests: Queue;
  /** True if the tab was lost and the agent does not know it yet. */
  pageLost: boolean;
  /**
   * Increases when the session's tab is closed, so that a tab which is still opening is closed,
   * too.
   */
  generation: number;
}

/**
 * Gives each agent session a tab in the agent's page and runs the session's requests there, one
 * after another. The user can take over a tab at any time. The agent then waits until the user
 * hands it back.
 */
export class AgentTabService {
  readonly #openingOptions: TabOpeningOptions;
  readonly #maxTabs: number;
  readonly #log: AgentBrowserLog;
  readonly #confirmations = new HighRiskConfirmations();
  readonly #gate: HighRiskGate;
  readonly #host: AgentTabHost;
  readonly #hostingDocument: HostingDocument;
  readonly #sessions = new Map<string, SessionState>();
  /** Number of tabs that are still opening. They count for the limit, too. */
  #openingTabs = 0;

  constructor(options: AgentTabServiceOptions) {
    const limits = { ...DEFAULT_LIMITS, ...options.limits };
    const { siteRules, highRisk, log } = options;
    this.#maxTabs = limits.maxTabs;
    this.#log = log;
    this.#openingOptions = { cdpTransport: createWebviewCdpTransport, ...limits, ...options };
    this.#gate = createHighRiskGate({
      siteRules,
      highRisk,
      confirmations: this.#confirmations,
      log,
    });
    this.#host = createTabHost({
      ...limits,
      siteRules,
      gate: this.#gate,
      protectedUrls: options.protectedUrls,
      windowHidden: options.windowHidden ?? (() => false),
      windowFocused: options.windowFocused ?? (() => true),
      onWindowHidden: options.onWindowHidden ?? (() => {}),
      notify: options.notifyHandoff ?? (() => {}),
      log,
    });
    this.#hostingDocument = createHostingDocument({
      timeoutMs: limits.attachTimeoutMs,
      onTimeout: noWindowError,
      onGone: (document) => {
        for (const session of this.#sessions.values()) {
          if (session.tab?.owner === document)
            this.#handleLoss(session, session.tab, 'app window reloaded');
        }
      },
    });
  }

  /**
   * Runs one action for the agent. Rejects with an `AgentBrowserError`, whose message is for the
   * agent, or with any other error.
   */
  async handle(request: AgentBrowserRequest, signal: AbortSignal): Promise<object> {
    const action = ACTIONS.get(request.action);
    if (!action) throw badRequest(`unknown browser action "${request.action}"`);
    const session = this.#sessionOf(request.sessionId);
    return session.requests(() => this.#runAction(session, request, action, signal));
  }

  async lifecycle(event: AgentBrowserLifecycleEvent): Promise<void> {
    if (event.event === 'session-ended') await this.closeSession(event.sessionId);
    else if (event.event === 'provider-started') await this.closeAll('plugin mounted again');
    else if (event.event === 'provider-stopped') await this.closeAll('plugin switched off');
  }

  async closeSession(sessionId: string, cause = 'session ended'): Promise<void> {
    this.#confirmations.forget(sessionId);
    const session = this.#sessions.get(sessionId);
    if (session) await this.#closeSlot(session, cause);
  }

  async closeAll(cause = 'shutdown'): Promise<void> {
    await Promise.all(
      [...this.#sessions.values()].map((session) => this.#closeSlot(session, cause)),
    );
  }

  /** Call when the harness has changed its phase. All sessions end when it stops. */
  async harnessChanged(phase: HarnessSnapshot['phase']): Promise<void> {
    if (phase !== 'ready') await this.closeAll('harness stopped');
  }

  /** Call when a document of the agent's page can show tabs. */
  attachHost(document: RequestSender): void {
    this.#hostingDocument.attach(document);
  }

  /** Gives the tab to the user. Returns false if the document does not show that tab. */
  takeOver(document: RequestSender, lease: string): boolean {
    const tab = this.#hostedTab(document, lease);
    if (!tab) return false;
    if (tab.holder === 'user') return true;
    tab.holder = 'user';
    tab.handoff = undefined;
    publishLock(tab);
    this.#log(`user took the agent tab over; session=${tab.sessionId}`);
    return true;
  }

  /**
   * Gives the tab back to the agent, which continues. Returns false if the document does not show
   * that tab.
   */
  giveBack(document: RequestSender, lease: string): boolean {
    const tab = this.#hostedTab(document, lease);
    if (!tab) return false;
    if (tab.holder === 'agent') return true;
    const reason = tab.handoff ? ` reason=${tab.handoff.reason}` : '';
    tab.holder = 'agent';
    tab.handoff = undefined;
    publishLock(tab);
    this.#log(`user handed the agent tab back; session=${tab.sessionId}${reason}`);
    tab.waiters.wake();
    return true;
  }

  tabCount(): number {
    return [...this.#sessions.values()].filter(({ tab }) => tab && !tab.lost).length;
  }

  #sessionOf(sessionId: string): SessionState {
    const known = this.#sessions.get(sessionId);
    if (known) return known;
    const session = { tab: undefined, requests: createQueue(), pageLost: false, generation: 0 };
    this.#sessions.set(sessionId, session);
    return session;
  }

  #hostedTab(document: RequestSender, lease: string): AgentTab | undefined {
    const tabs = [...this.#sessions.values()].map(({ tab }) => tab);
    return tabs.find((tab) => tab?.lease === lease && tab.owner === document && !isTabGone(tab));
  }

  async #runAction(
    session: SessionState,
    request: AgentBrowserRequest,
    action: AgentTabAction,
    signal: AbortSignal,
  ): Promise<object> {
    signal.throwIfAborted();
    const { sessionId, action: name, args } = request;
    let tab: AgentTab | undefined;
    try {
      if (name === 'handoff' && !session.tab && !session.pageLost) {
        throw badRequest(
          'There is no page to hand over yet. Open the page that needs the user with browser_navigate first, then call browser_request_handoff.',
        );
      }
      tab = await this.#tabFor(session, request, signal);
      if (name !== 'handoff') await untilAgentHolds(tab, signal);
      if (isWriteAction(name)) {
        // To fill in a field, the agent needs neither the keyboard nor the mouse.
        const fillsIn = (name === 'type' || name === 'select_option') && args.submit !== true;
        await this.#host.untilPause(tab, !fillsIn, signal);
        // The user may have taken the tab over meanwhile.
        await untilAgentHolds(tab, signal);
      }
      if (name === 'navigate') return await action({ host: this.#host, tab, signal }, args);

      const address = isTabGone(tab) ? '' : tab.guest.address;
      const site = await this.#host.assertSite(tab, address, siteAccessOf(name));
      let checkedTarget: WriteTarget | undefined;
      if (isWriteAction(name)) {
        checkHost(tab, args);
        const write = { tab, action: name, args, host: site.host };
        // An upload asks for the confirmation itself.
        if (name !== 'file_upload')
          checkedTarget = await this.#gate.assertConfirmed(this.#host, write, signal);
      }
      const result = await action({ host: this.#host, tab, signal }, args, checkedTarget);
      return name === 'describe' ? { ...result, site: siteView(site) } : result;
    } catch (error) {
      const failure = tab?.lost ? this.#reportLoss(session, tab, signal) : error;
      if (failure instanceof AgentBrowserError) {
        this.#log(`${name} failed; session=${sessionId} code=${failure.code}`);
      }
      throw failure;
    }
  }

  /**
   * Returns the session's tab, or opens one. Rejects once after a loss, so that the agent learns
   * about it.
   */
  async #tabFor(
    session: SessionState,
    request: AgentBrowserRequest,
    signal: AbortSignal,
  ): Promise<AgentTab> {
    const { sessionId, workspaceKey } = request;
    if (session.pageLost) {
      session.pageLost = false;
      throw pageLost();
    }
    if (session.tab) {
      const { tab } = session;
      if (!isTabGone(tab) && tab.workspaceKey === workspaceKey) return tab;
      session.tab = undefined;
      void this.#closeTab(tab, isTabGone(tab) ? 'page state lost' : 'workspace changed');
      throw pageLost();
    }
    if (this.tabCount() + this.#openingTabs >= this.#maxTabs) {
      this.#log(`agent tab limit reached; session=${sessionId} limit=${this.#maxTabs}`);
      throw new AgentBrowserError(
        'tab-limit',
        `${BRAND_SHORT_NAME} lets at most ${this.#maxTabs} sessions use the agent browser at the same time, and that many are using it now. Do not retry right away: continue without the browser, or tell the user to finish or close another session that is using it, then try again.`,
      );
    }
    const { generation } = session;
    this.#openingTabs += 1;
    let tab: AgentTab;
    try {
      const document = await this.#hostingDocument.wait(signal);
      tab = await openTab(request, document, signal, this.#openingOptions);
      this.#watchTab(session, tab);
      await this.#attachDebugger(tab);
    } finally {
      this.#openingTabs -= 1;
    }
    if (session.generation !== generation || isTabGone(tab)) {
      void this.#closeTab(tab, 'closed while opening');
      throw pageLost();
    }
    session.tab = tab;
    return tab;
  }

  #watchTab(session: SessionState, tab: AgentTab): void {
    const { guest } = tab;
    guest.onClosed(() => this.#handleLoss(session, tab, 'closed'));
    guest.onCrashed(() => this.#handleLoss(session, tab, 'renderer gone'));
    collectBlockedActions(tab);
    guest.onNavigated(() => {
      tab.refs = new Map();
    });
  }

  /** Attaches the debugger. After a failure, the next command tries it again. */
  async #attachDebugger(tab: AgentTab): Promise<void> {
    await attach(tab).catch((error: unknown) => {
      this.#log('debugger attach on a new agent tab failed', errorClassOf(error));
    });
  }

  /** Call when the page was closed or has crashed. */
  #handleLoss(session: SessionState, tab: AgentTab, cause: string): void {
    if (tab.lost) return;
    tab.lost = true;
    this.#log(`agent tab lost; session=${tab.sessionId} cause=${cause}`);
    if (session.tab === tab) {
      session.tab = undefined;
      session.pageLost = true;
    }
    void this.#closeTab(tab, cause);
  }

  /**
   * Returns the error that tells the agent about the loss. The next request does not report it
   * again, unless this one was cancelled and nobody receives the error.
   */
  #reportLoss(session: SessionState, tab: AgentTab, { aborted }: AbortSignal): AgentBrowserError {
    if (session.tab === tab) session.tab = undefined;
    if (!session.tab && !aborted) session.pageLost = false;
    void this.#closeTab(tab, 'page state lost');
    return pageLost();
  }

  async #closeSlot(session: SessionState, cause: string): Promise<void> {
    session.generation += 1;
    const { tab } = session;
    if (!tab) return;
    session.tab = undefined;
    session.pageLost = true;
    await this.#closeTab(tab, cause);
  }

  async #closeTab(tab: AgentTab, cause: string): Promise<void> {
    // Set before the guest closes, so that `#handleLoss` ignores it.
    tab.lost = true;
    if (tab.closed) return;
    tab.closed = true;
    const { sessionId, owner, lease, cdp, target } = tab;
    this.#log(`agent tab closed; session=${sessionId} cause=${cause}`);
    tab.waiters.wake();
    const report = (failure: string) => (error: unknown) => this.#log(failure, errorClassOf(error));
    await cdp.detach(target).catch(report('debugger detach failed'));
    owner.push(AGENT_BROWSER_IPC.close, { lease });
    await this.#openingOptions.guests
      .release(owner, lease)
      .catch(report('releasing an agent tab failed'));
  }
}
