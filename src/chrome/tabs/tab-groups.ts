import { createQueue, type Queue } from '../../common/queue.ts';
import { isCount } from '../../common/records.ts';
import { AgentBrowserError, type AgentBrowserLog } from '../../page-automation/index.ts';
import type { ChromeCaller } from '../caller.ts';
import type { ChromeConnection } from '../connection.ts';
import type { ChromeOperation } from '../display.ts';
import type { ChromeOperations } from '../session/operations.ts';
import { type ChromeTabInfo, parseChromeTabInfo, parseChromeTabList } from '../tab-info.ts';
import { ChromeToolError } from '../tool-error.ts';
import { describeTab } from './address-policy.ts';
import type { ChromeTab } from './chrome-tab.ts';
import type { TabAccess } from './tab-access.ts';
import {
  type ChromeTabOwnedCode,
  chromeTabOwnedError,
  invalidTabIdError,
  isTabOwnedCode,
  notInGroupError,
} from './tab-errors.ts';

export const MAX_CHROME_TABS_PER_SESSION = 4;

/** The tabs of one session. */
export interface ChromeSessionGroup {
  readonly sessionId: string;
  readonly color: string;
  /** Tabs in the extension's latest list, by ID. */
  readonly tabs: Map<number, ChromeTab>;
  /** ID of the tab for calls that don't specify one. */
  current: number | undefined;
  /** Runs the session's calls one after another. */
  readonly enqueue: Queue;
  /** The running call. */
  operation: ChromeOperation | undefined;
  /** What has happened to the session's tabs without the agent. Each note is returned once. */
  readonly notes: string[];
}

/** A call that works with its session's tabs. */
export interface GroupCall {
  readonly group: ChromeSessionGroup;
  readonly caller: ChromeCaller;
  /** Returns the current connection, or throws if there is none. */
  readonly link: () => ChromeConnection;
  readonly signal: AbortSignal;
}

export interface TabGroups {
  /** Creates the group if it does not exist. */
  groupOf(sessionId: string): ChromeSessionGroup;
  /** Returns the tabs that the extension lists now, in its order. */
  list(call: GroupCall): Promise<readonly ChromeTabInfo[]>;
  /**
   * Returns the tab that the agent names, or else the current one. Returns undefined if the session
   * has no tabs.
   */
  choose(call: GroupCall, tabId: unknown): Promise<ChromeTab | undefined>;
  /** Opens a new tab in the background. */
  open(call: GroupCall): Promise<ChromeTab>;
  close(call: GroupCall, tabId: unknown): Promise<void>;
  notInGroup(sessionId: string, tabId: number): ChromeToolError;
  /** Call when the extension has kept a tab out of the group. */
  refusedTab(sessionId: string, tabId: number, code: string): void;
  /** Call when a tab has left its group. The agent loses it at once, even during a call. */
  release(link: ChromeConnection, tabId: number): void;
  /** Returns the session that has the tab on that connection. */
  ownerOf(link: ChromeConnection, tabId: number): string | undefined;
  /** Returns the session's tabs of the latest list. */
  tabsOf(sessionId: string): readonly ChromeTab[];
  /** Returns the session's tabs, and removes the group. The next call creates a new one. */
  forget(sessionId: string): readonly ChromeTab[];
  /** Does the same for all sessions. */
  forgetAll(): readonly ChromeTab[];
}

export interface TabGroupsOptions {
  readonly access: TabAccess;
  readonly operations: Pick<ChromeOperations, 'tabLeft'>;
  readonly log: AgentBrowserLog;
}

const GROUP_COLORS = [
  'blue',
  'purple',
  'cyan',
  'green',
  'orange',
  'pink',
  'yellow',
  'red',
  'grey',
] as const;
const MAX_REFUSED_TABS = 8;

export function createTabGroups({ access, operations, log }: TabGroupsOptions): TabGroups {
  const groups = new Map<string, ChromeSessionGroup>();
  const refused = new Map<string, Map<number, ChromeTabOwnedCode>>();
  let createdGroups = 0;

  function groupOf(sessionId: string): ChromeSessionGroup {
    const known = groups.get(sessionId);
    if (known) return known;
    const color = GROUP_COLORS[createdGroups++ % GROUP_COLORS.length] ?? 'grey';
    const group: ChromeSessionGroup = {
      sessionId,
      color,
      tabs: new Map(),
      current: undefined,
      enqueue: createQueue(),
      operation: undefined,
      notes: [],
    };
    groups.set(sessionId, group);
    return group;
  }

  function enter(
    group: ChromeSessionGroup,
    link: ChromeConnection,
    info: ChromeTabInfo,
  ): ChromeTab {
    const { tabId, url, title } = info;
    const known = group.tabs.get(tabId);
    if (known) {
      if (known.url !== url) known.refs = new Map();
      return Object.assign(known, { url, title });
    }
    const tab: ChromeTab = {
      sessionId: group.sessionId,
      tabId,
      target: String(tabId),
      link,
      cdp: access.transportOf(link),
      refs: new Map(),
      url,
      title,
    };
    group.tabs.set(tabId, tab);
    return tab;
  }

  function leave(group: ChromeSessionGroup, tabId: number): void {
    group.tabs.delete(tabId);
    if (group.current === tabId) group.current = undefined;
  }

  function makeCurrent({ group }: GroupCall, tab: ChromeTab): ChromeTab {
    group.current = tab.tabId;
    group.operation?.focus(tab.tabId);
    return tab;
  }

  const named = ({ sessionId, title }: ChromeCaller) => ({ sessionId, ...(title && { title }) });

  async function list(call: GroupCall): Promise<readonly ChromeTabInfo[]> {
    const { group, caller, signal } = call;
    const link = call.link();
    const response = await access.request(link, 'session.tabs', named(caller), signal);
    const tabs = parseChromeTabList(response);
    for (const tab of [...group.tabs.values()]) {
      const isListed = tabs.some(({ tabId }) => tabId === tab.tabId);
      if (tab.link !== link) group.tabs.delete(tab.tabId);
      if (!isListed) leave(group, tab.tabId);
    }
    for (const info of tabs) enter(group, link, info);
    return tabs;
  }

  function notInGroup(sessionId: string, tabId: number): ChromeToolError {
    const code = refused.get(sessionId)?.get(tabId);
    return code ? chromeTabOwnedError(code, tabId) : notInGroupError(tabId);
  }

  function member({ sessionId, tabs }: ChromeSessionGroup, tabId: number): ChromeTab {
    const tab = tabs.get(tabId);
    if (!tab) throw notInGroup(sessionId, tabId);
    return tab;
  }

  const tabsOf = (sessionId: string) => [...(groups.get(sessionId)?.tabs.values() ?? [])];

  function forget(sessionId: string): readonly ChromeTab[] {
    const tabs = tabsOf(sessionId);
    groups.delete(sessionId);
    refused.delete(sessionId);
    return tabs;
  }

  return Object.freeze<TabGroups>({
    groupOf,
    list,
    notInGroup,
    tabsOf,

    async choose(call, tabId) {
      const { group } = call;
      if (tabId !== undefined && !isCount(tabId)) throw invalidTabIdError();
      const tabs = await list(call);
      if (tabId !== undefined) return makeCurrent(call, member(group, tabId));
      const info = tabs.find(({ active }) => active) ?? tabs.at(-1);
      const chosen = group.current ?? info?.tabId;
      return chosen === undefined ? undefined : makeCurrent(call, member(group, chosen));
    },

    async open(call) {
      const { group, caller, signal } = call;
      const link = call.link();
      const { sessionId, color, tabs } = group;
      if (tabs.size >= MAX_CHROME_TABS_PER_SESSION) {
        log(`tab limit reached; session=${sessionId} limit=${MAX_CHROME_TABS_PER_SESSION}`);
        throw new AgentBrowserError(
          'tab-limit',
          `this session already has ${MAX_CHROME_TABS_PER_SESSION} tabs in its Chrome tab group, the most it may have. Reuse one (navigate with its tabId) or close one with tabs_close first.`,
        );
      }
      const wanted = { ...named(caller), color };
      const info = parseChromeTabInfo(await access.request(link, 'tabs.create', wanted, signal));
      if (!info) {
        throw new ChromeToolError('unavailable', 'Chrome did not open a tab; try again.');
      }
      const tab = makeCurrent(call, enter(group, link, info));
      log(`tab opened; ${describeTab(tab)}`);
      return tab;
    },

    async close(call, tabId) {
      const { group, signal } = call;
      if (tabId === undefined) {
        throw new ChromeToolError('bad-request', 'tabId is required: a tab id from tabs_context');
      }
      if (!isCount(tabId)) throw invalidTabIdError();
      await list(call);
      const tab = member(group, tabId);
      await access.request(tab.link, 'tabs.close', { tabId }, signal);
      leave(group, tabId);
      log(`tab closed; ${describeTab(tab)}`);
    },

    refusedTab(sessionId, tabId, code) {
      if (!isTabOwnedCode(code)) return;
      const tabs = [...(refused.get(sessionId) ?? [])].filter(([id]) => id !== tabId);
      refused.set(sessionId, new Map([...tabs, [tabId, code] as const].slice(-MAX_REFUSED_TABS)));
    },

    release(link, tabId) {
      operations.tabLeft(tabId);
      for (const group of groups.values()) {
        const tab = group.tabs.get(tabId);
        if (tab?.link !== link) continue;
        leave(group, tabId);
        access.detach(tab);
      }
    },

    ownerOf(link, tabId) {
      const owns = ({ tabs }: ChromeSessionGroup) => tabs.get(tabId)?.link === link;
      return [...groups.values()].find(owns)?.sessionId;
    },

    forget,
    forgetAll: () => [...groups.keys()].flatMap(forget),
  });
}
