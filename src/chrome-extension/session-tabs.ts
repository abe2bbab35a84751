import { createQueue } from '../common/queue.ts';
import type { AppConnection } from './app-connection.ts';
import { Refusal } from './refusal.ts';
import { isSiteBlocked } from './site-guard.ts';
import type { SiteSettings } from './site-settings.ts';
import { tabPosition } from './tab-position.ts';

type Tab = chrome.tabs.Tab;
type TabGroupColor = `${chrome.tabGroups.Color}`;

interface SessionNamed {
  readonly sessionId: string;
  readonly title?: string;
}

interface TabNamed {
  readonly tabId: number;
}

/** The agent's tabs. Each session has a tab group. */
export interface SessionTabs {
  listAll(): Promise<object>;
  list(session: SessionNamed): Promise<object>;
  create(session: SessionNamed & { readonly color: TabGroupColor }): Promise<object>;
  /**
   * Brings the tab to the front. With `unlessInUse`, does nothing while the user is active,
   * because they may be typing in another window.
   */
  focus(tab: TabNamed & { readonly unlessInUse?: boolean }): Promise<void>;
  /**
   * Opens an address without the debugger, which Chrome refuses on some pages. Settles when the tab
   * shows another page, with Chrome's error if that could not be loaded.
   */
  navigate(tab: TabNamed & { readonly url: string }): Promise<{ readonly errorText?: string }>;
  close(tab: TabNamed): Promise<void>;
  /**
   * Dissolves the session's group, or all groups if no session is named. The tabs stay open for the
   * user.
   */
  release(session: Partial<SessionNamed>): Promise<void>;
  /** Removes a tab that the user has dragged into the group. */
  refuse(tab: TabNamed): Promise<void>;
}

export interface SessionTabsOptions {
  readonly tell: AppConnection['tell'];
  readonly settings: () => Promise<SiteSettings>;
  readonly hasAgentActedRecently: () => boolean;
  readonly expectArrival: (tabId: number) => Promise<void>;
}

/** Stored until Chrome quits, because Chrome suspends the worker when the app has disconnected. */
interface Memory {
  /** The id of each session's tab group. */
  readonly groups: Readonly<Record<string, number>>;
  /** The session of each tab. */
  readonly owners: Readonly<Record<string, string>>;
  /** Tabs that the agent has opened. It must not close others. */
  readonly opened: readonly number[];
}

const KEY = 'sessionTabs';
const EMPTY: Memory = { groups: {}, owners: {}, opened: [] };
const GROUP_TITLE = 'Orvane AI';
/** Shorter than the app's timeout for a request. */
const NAVIGATION_TIMEOUT_MS = 10_000;
/** The shortest time that Chrome accepts. */
const IDLE_SECONDS = 15;

export function createSessionTabs(options: SessionTabsOptions): SessionTabs {
  const { tell, settings, hasAgentActedRecently, expectArrival } = options;
  const groups = new Map<string, number>();
  const owners = new Map<number, string>();
  const opened = new Set<number>();
  /**
   * Runs requests and Chrome's events one after the other. Otherwise, a tab could appear in a group
   * that is not known yet.
   */
  const enqueue = createQueue();
  /** The active tab of each window. */
  const front = new Map<number, number>();

  void enqueue(async () => {
    const stored = await chrome.storage.session.get<{ [KEY]?: Memory }>(KEY);
    const memory = stored[KEY] ?? EMPTY;
    for (const [sessionId, groupId] of Object.entries(memory.groups))
      groups.set(sessionId, groupId);
    for (const [tabId, sessionId] of Object.entries(memory.owners)) {
      owners.set(Number(tabId), sessionId);
    }
    for (const tabId of memory.opened) opened.add(tabId);
    for (const tab of await chrome.tabs.query({ active: true })) front.set(tab.windowId, idOf(tab));
  });

  /** Runs a change after all earlier ones, and stores the result. */
  function change<Result>(work: () => Promise<Result>): Promise<Result> {
    return enqueue(async () => {
      try {
        return await work();
      } finally {
        const memory: Memory = {
          groups: Object.fromEntries(groups),
          owners: Object.fromEntries(owners),
          opened: [...opened],
        };
        await chrome.storage.session.set({ [KEY]: memory });
      }
    });
  }

  async function describe(tab: Tab): Promise<object> {
    const { url = '', title = '', active } = tab;
    const blocked = isSiteBlocked(await settings(), url);
    return { tabId: idOf(tab), url, title, active, ...(blocked && { blocked }) };
  }

  /** Returns undefined if the user has dissolved the group, or closed its last tab. */
  async function groupOf(sessionId: string): Promise<chrome.tabGroups.TabGroup | undefined> {
    const groupId = groups.get(sessionId);
    return groupId === undefined ? undefined : chrome.tabGroups.get(groupId).catch(() => undefined);
  }

  async function tabsOf({ sessionId, title }: SessionNamed): Promise<readonly Tab[]> {
    const group = await groupOf(sessionId);
    if (!group) return [];
    if (title !== undefined && title !== group.title) {
      await chrome.tabGroups.update(group.id, { title });
    }
    return chrome.tabs.query({ groupId: group.id });
  }

  function forgetTab(tabId: number): void {
    owners.delete(tabId);
    opened.delete(tabId);
  }

  function handleGroupChange(tabId: number, groupId: number, url: string): void {
    const before = owners.get(tabId);
    const now = [...groups].find(([, each]) => each === groupId)?.[0];
    if (now === before) return;
    if (before !== undefined) {
      forgetTab(tabId);
      tell('tabs.ungrouped', { tabId, sessionId: before, url });
    }
    if (now !== undefined) {
      owners.set(tabId, now);
      tell('tabs.grouped', { tabId, sessionId: now, url });
    }
  }

  chrome.tabs.onUpdated.addListener((tabId, changed) => {
    if (changed.groupId === undefined) return;
    void change(async () => {
      // While a group moves to another window, its tabs are briefly outside.
      const { groupId, url = '' } = await chrome.tabs.get(tabId);
      handleGroupChange(tabId, groupId, url);
    }).catch(() => {});
  });
  chrome.tabs.onRemoved.addListener((tabId) => {
    tell('tabs.removed', { tabId });
    void change(async () => forgetTab(tabId));
  });
  // Chrome gives a discarded tab a new id.
  chrome.tabs.onReplaced.addListener((tabId, before) => {
    void change(async () => {
      const owner = owners.get(before);
      if (owner === undefined) return;
      owners.set(tabId, owner);
      if (opened.has(before)) opened.add(tabId);
      forgetTab(before);
    });
  });
  chrome.tabs.onCreated.addListener((created) => {
    const isAgentAtWork = hasAgentActedRecently();
    void change(async () => {
      const tabId = idOf(created);
      const { groupId, windowId, active, url = '' } = await chrome.tabs.get(tabId);
      // A tab that was opened by a page of the group belongs to the group from the start.
      handleGroupChange(tabId, groupId, url);
      if (!isAgentAtWork || !owners.has(tabId)) return;
      opened.add(tabId);
      // Chrome has activated the new tab. Go back to the user's own, unless they have switched to
      // another one meanwhile.
      const before = front.get(windowId);
      if (!active || before === undefined || owners.has(before)) return;
      await chrome.tabs.update(before, { active: true });
    }).catch(() => {});
  });
  chrome.tabs.onActivated.addListener(({ tabId, windowId }) => {
    void enqueue(async () => void front.set(windowId, tabId));
  });

  return Object.freeze<SessionTabs>({
    async listAll() {
      return { tabs: await Promise.all((await chrome.tabs.query({})).map(describe)) };
    },
    list: (session) =>
      enqueue(async () => ({ tabs: await Promise.all((await tabsOf(session)).map(describe)) })),

    create: ({ sessionId, title = GROUP_TITLE, color }) =>
      change(async () => {
        const group = await groupOf(sessionId);
        const tab = await openBehind(group?.windowId);
        const tabId = idOf(tab);
        owners.set(tabId, sessionId);
        opened.add(tabId);
        const into = group
          ? { groupId: group.id }
          : { createProperties: { windowId: tab.windowId } };
        const groupId = await chrome.tabs.group({ tabIds: [tabId], ...into });
        groups.set(sessionId, groupId);
        await chrome.tabGroups.update(groupId, { title, color });
        return describe(tab);
      }),

    async focus({ tabId, unlessInUse = false }) {
      if ((await tabPosition(tabId)) === 'in-front') return;
      if (unlessInUse && (await chrome.idle.queryState(IDLE_SECONDS)) === 'active') return;
      await expectArrival(tabId);
      const { windowId } = (await chrome.tabs.update(tabId, { active: true })) ?? {};
      if (windowId === undefined) throw new Refusal('tab-gone');
      const { state } = await chrome.windows.get(windowId);
      const shown = state === 'minimized' ? ({ state: 'normal' } as const) : {};
      await chrome.windows.update(windowId, { focused: true, ...shown });
    },
    async navigate({ tabId, url }) {
      if (isSiteBlocked(await settings(), url)) throw new Refusal('site-blocked');
      const opened = nextPage(tabId);
      await chrome.tabs.update(tabId, { url });
      return opened;
    },
    async close({ tabId }) {
      await change(async () => {
        if (!opened.has(tabId)) throw new Refusal('user-tab');
      });
      // The page may ask the user whether to leave it. Other requests must not wait for that.
      await chrome.tabs.remove(tabId);
    },
    release: ({ sessionId }) =>
      change(async () => {
        for (const released of sessionId === undefined ? [...groups.keys()] : [sessionId]) {
          const tabIds = (await tabsOf({ sessionId: released })).map(idOf);
          groups.delete(released);
          for (const [tabId, owner] of [...owners]) if (owner === released) forgetTab(tabId);
          await ungroup(tabIds);
        }
      }),
    refuse: ({ tabId }) =>
      change(async () => {
        forgetTab(tabId);
        await ungroup([tabId]);
      }),
  });
}

/** Settles when the tab shows another page, when that has failed, or after a timeout. */
function nextPage(tabId: number): Promise<{ readonly errorText?: string }> {
  const { promise, resolve } = Promise.withResolvers<{ readonly errorText?: string }>();
  const { onCommitted, onErrorOccurred } = chrome.webNavigation;
  type Page = { readonly tabId: number; readonly frameId: number; readonly error?: string };
  const hear = ({ tabId: id, frameId, error }: Page) => {
    if (id === tabId && frameId === 0) resolve(error === undefined ? {} : { errorText: error });
  };
  onCommitted.addListener(hear);
  onErrorOccurred.addListener(hear);
  setTimeout(() => resolve({}), NAVIGATION_TIMEOUT_MS);
  return promise.finally(() => {
    onCommitted.removeListener(hear);
    onErrorOccurred.removeListener(hear);
  });
}

const idOf = ({ id = chrome.tabs.TAB_ID_NONE }: Tab): number => id;

async function ungroup([first, ...rest]: readonly number[]): Promise<void> {
  if (first !== undefined) await chrome.tabs.ungroup([first, ...rest]);
}

/** Opens a blank tab in the background. Chrome's own new-tab page would refuse the debugger. */
async function openBehind(wanted: number | undefined): Promise<Tab> {
  const url = 'about:blank';
  const last = chrome.windows.getLastFocused({ windowTypes: ['normal'] }).catch(() => undefined);
  const windowId = wanted ?? (await last)?.id;
  if (windowId !== undefined) return chrome.tabs.create({ windowId, url, active: false });
  // On a Mac, Chrome can run without a window.
  const created = await chrome.windows.create({ url, focused: false });
  const tab = created?.tabs?.[0];
  if (!tab) throw new Refusal('no-window');
  return tab;
}
