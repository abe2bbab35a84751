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
import { noteBlockedActions } from './blocked-actions.ts';
import { AGENT_BROWSER_IPC } from './channels.ts';
import { createHighRiskGate, type HighRiskGate } from './high-risk-gate.ts';
import { createHostingDocument, type HostingDocument } from './hosting-document.ts';
import { noWindowError, openTab, type TabOpeningOptions } from './open-tab.ts';
import { siteAccessOf, siteView } from './site-gate.ts';
import { createTabHost } from './tab-host.ts';
import { attach, publishLock, untilAgentHolds } from './tab-lock.ts';
import { createWebviewCdpTransport } from './webview-transport.ts';

export interface AgentTabServiceOptions {
  readonly guests: Pick<BrowserGuests, 'acquire' | 'guestOf' | 'release'>;
  readonly clipboards: Pick<AgentClipboards, 'of'>;
  /** Absent: every site counts as unlisted. */
  readonly siteRules?: Pick<SiteRuleStore, 'decide'>;
  /** Absent: the settings that everybody begins with. */
  readonly highRisk?: Pick<HighRiskSettingsStore, 'get'>;
  /** The addresses of the app's own services. */
  readonly protectedUrls: () => readonly string[];
  readonly log: AgentBrowserLog;
  /** Whether the main window draws nothing. */
  readonly windowHidden?: () => boolean;
  /** Returns whether the user works in the main window. */
  readonly windowFocused?: () => boolean;
  readonly onWindowHidden?: () => void;
  readonly notifyHandoff?: (handoff: {
    readonly sessionId: string;
    readonly reason: AgentHandoffReason;
  }) => void;
  readonly cdpTransport?: (guest: Guest) => CdpTransport;
  readonly limits?: Partial<typeof LIMITS>;
}

const LIMITS = {
  /** Sessions with a tab at the same time. */
  maxTabs: 3,
  /** From an input until the page is looked at again. */
  settleMs: 300,
  snapshotMaxChars: 60_000,
  tablePageRows: DEFAULT_TABLE_PAGE_ROWS,
  navigationTimeoutMs: 45_000,
  commandTimeoutMs: 15_000,
  /** For a document that shows tabs, and for a tab in it. */
  attachTimeoutMs: 10_000,
};

/** What the service knows of an agent session. */
interface SessionSlot {
  tab: AgentTab | undefined;
  /** What the session asks for. */
  readonly inTurn: Queue;
  /** Its tab has gone, and the session has not been told yet. */
  pageLost: boolean;
  /** Moves on whenever the session's tab is closed, so that one which is still opening is too. */
  generation: number;
}

/**
 * Gives each agent session a tab in the agent's page, and does there what the session asks for, one
 * thing after the other. The person can take a tab over at any time; the agent then waits.
 */
export class AgentTabService {
  readonly #openingOptions: TabOpeningOptions;
  readonly #maxTabs: number;
  readonly #log: AgentBrowserLog;
  readonly #confirmations = new HighRiskConfirmations();
  readonly #gate: HighRiskGate;
  readonly #host: AgentTabHost;
  readonly #hosting: HostingDocument;
  readonly #slots = new Map<string, SessionSlot>();
  /** Tabs that are not there yet, but have their place. */
  #opening = 0;

  constructor(options: AgentTabServiceOptions) {
    const limits = { ...LIMITS, ...options.limits };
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
    this.#hosting = createHostingDocument({
      timeoutMs: limits.attachTimeoutMs,
      onTimeout: noWindowError,
      onGone: (document) => {
        for (const slot of this.#slots.values()) {
          if (slot.tab?.owner === document) this.#lose(slot, slot.tab, 'app window reloaded');
        }
      },
    });
  }

  /** Rejects with an `AgentBrowserError`, which is written for the agent, or with a mere failure. */
  async handle(request: AgentBrowserRequest, signal: AbortSignal): Promise<object> {
    const action = ACTIONS.get(request.action);
    if (!action) throw badRequest(`unknown browser action "${request.action}"`);
    const slot = this.#slotOf(request.sessionId);
    return slot.inTurn(() => this.#run(slot, request, action, signal));
  }

  async lifecycle(event: AgentBrowserLifecycleEvent): Promise<void> {
    if (event.event === 'session-ended') await this.closeSession(event.sessionId);
    else if (event.event === 'provider-started') await this.closeAll('plugin mounted again');
    else if (event.event === 'provider-stopped') await this.closeAll('plugin switched off');
  }

  async closeSession(sessionId: string, why = 'session ended'): Promise<void> {
    this.#confirmations.forget(sessionId);
    const slot = this.#slots.get(sessionId);
    if (slot) await this.#closeSlot(slot, why);
  }

  async closeAll(why = 'shutdown'): Promise<void> {
    await Promise.all([...this.#slots.values()].map((slot) => this.#closeSlot(slot, why)));
  }

  /** The sessions end with the harness that had them. */
  async harnessChanged(phase: HarnessSnapshot['phase']): Promise<void> {
    if (phase !== 'ready') await this.closeAll('harness stopped');
  }

  /** The document can show tabs from now on. */
  attachHost(document: RequestSender): void {
    this.#hosting.attach(document);
  }

  /** The person wants the tab. False when the document does not show it. */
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

  /** The agent goes on with the page as the person leaves it. */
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
    return [...this.#slots.values()].filter(({ tab }) => tab && !tab.lost).length;
  }

  #slotOf(sessionId: string): SessionSlot {
    const known = this.#slots.get(sessionId);
    if (known) return known;
    const slot = { tab: undefined, inTurn: createQueue(), pageLost: false, generation: 0 };
    this.#slots.set(sessionId, slot);
    return slot;
  }

  #hostedTab(document: RequestSender, lease: string): AgentTab | undefined {
    const tabs = [...this.#slots.values()].map(({ tab }) => tab);
    return tabs.find((tab) => tab?.lease === lease && tab.owner === document && !isTabGone(tab));
  }

  async #run(
    slot: SessionSlot,
    request: AgentBrowserRequest,
    action: AgentTabAction,
    signal: AbortSignal,
  ): Promise<object> {
    signal.throwIfAborted();
    const { sessionId, action: name, args } = request;
    let tab: AgentTab | undefined;
    try {
      if (name === 'handoff' && !slot.tab && !slot.pageLost) {
        throw badRequest(
          'There is no page to hand over yet. Open the page that needs the user with browser_navigate first, then call browser_request_handoff.',
        );
      }
      tab = await this.#tabFor(slot, request, signal);
      if (name !== 'handoff') await untilAgentHolds(tab, signal);
      if (name === 'navigate') return await action({ host: this.#host, tab, signal }, args);

      const address = isTabGone(tab) ? '' : tab.guest.address;
      const site = await this.#host.assertSite(tab, address, siteAccessOf(name));
      let judged: WriteTarget | undefined;
      if (isWriteAction(name)) {
        checkHost(tab, args);
        const write = { tab, action: name, values: args, host: site.host };
        judged = await this.#gate.assertConfirmed(this.#host, write, signal);
      }
      const result = await action({ host: this.#host, tab, signal }, args, judged);
      return name === 'describe' ? { ...result, site: siteView(site) } : result;
    } catch (error) {
      const failure = tab?.lost ? this.#tellLoss(slot, tab, signal) : error;
      if (failure instanceof AgentBrowserError) {
        this.#log(`${name} failed; session=${sessionId} code=${failure.code}`);
      }
      throw failure;
    }
  }

  /** The session's tab, or a new one. What was lost is told once before that. */
  async #tabFor(
    slot: SessionSlot,
    request: AgentBrowserRequest,
    signal: AbortSignal,
  ): Promise<AgentTab> {
    const { sessionId, workspaceKey } = request;
    if (slot.pageLost) {
      slot.pageLost = false;
      throw pageLost();
    }
    if (slot.tab) {
      const { tab } = slot;
      if (!isTabGone(tab) && tab.workspaceKey === workspaceKey) return tab;
      slot.tab = undefined;
      void this.#close(tab, isTabGone(tab) ? 'page state lost' : 'workspace changed');
      throw pageLost();
    }
    if (this.tabCount() + this.#opening >= this.#maxTabs) {
      this.#log(`agent tab limit reached; session=${sessionId} limit=${this.#maxTabs}`);
      throw new AgentBrowserError(
        'tab-limit',
        `${BRAND_SHORT_NAME} lets at most ${this.#maxTabs} sessions use the agent browser at the same time, and that many are using it now. Do not retry right away: continue without the browser, or tell the user to finish or close another session that is using it, then try again.`,
      );
    }
    const { generation } = slot;
    this.#opening += 1;
    let tab: AgentTab;
    try {
      const document = await this.#hosting.wait(signal);
      tab = await openTab(request, document, signal, this.#openingOptions);
      this.#watch(slot, tab);
      await this.#attach(tab);
    } finally {
      this.#opening -= 1;
    }
    if (slot.generation !== generation || isTabGone(tab)) {
      void this.#close(tab, 'closed while opening');
      throw pageLost();
    }
    slot.tab = tab;
    return tab;
  }

  #watch(slot: SessionSlot, tab: AgentTab): void {
    const { guest } = tab;
    guest.onClosed(() => this.#lose(slot, tab, 'closed'));
    guest.onCrashed(() => this.#lose(slot, tab, 'renderer gone'));
    noteBlockedActions(tab);
    guest.onNavigated(() => {
      tab.refs = new Map();
    });
  }

  /** Each command tries it again. */
  async #attach(tab: AgentTab): Promise<void> {
    await attach(tab).catch((error: unknown) => {
      this.#log('debugger attach on a new agent tab failed', errorClassOf(error));
    });
  }

  /** The page went away by itself. */
  #lose(slot: SessionSlot, tab: AgentTab, why: string): void {
    if (tab.lost) return;
    tab.lost = true;
    this.#log(`agent tab lost; session=${tab.sessionId} cause=${why}`);
    if (slot.tab === tab) {
      slot.tab = undefined;
      slot.pageLost = true;
    }
    void this.#close(tab, why);
  }

  /** The answer to the request that was under way tells it, so the next one need not; unless nobody hears it. */
  #tellLoss(slot: SessionSlot, tab: AgentTab, { aborted }: AbortSignal): AgentBrowserError {
    if (slot.tab === tab) slot.tab = undefined;
    if (!slot.tab && !aborted) slot.pageLost = false;
    void this.#close(tab, 'page state lost');
    return pageLost();
  }

  async #closeSlot(slot: SessionSlot, why: string): Promise<void> {
    slot.generation += 1;
    const { tab } = slot;
    if (!tab) return;
    slot.tab = undefined;
    slot.pageLost = true;
    await this.#close(tab, why);
  }

  async #close(tab: AgentTab, why: string): Promise<void> {
    // Before its guest goes, so that this end is not taken for a loss.
    tab.lost = true;
    if (tab.closed) return;
    tab.closed = true;
    const { sessionId, owner, lease, cdp, target } = tab;
    this.#log(`agent tab closed; session=${sessionId} cause=${why}`);
    tab.waiters.wake();
    const report = (failure: string) => (error: unknown) => this.#log(failure, errorClassOf(error));
    await cdp.detach(target).catch(report('debugger detach failed'));
    owner.push(AGENT_BROWSER_IPC.close, { lease });
    await this.#openingOptions.guests
      .release(owner, lease)
      .catch(report('releasing an agent tab failed'));
  }
}
