import { errorClassOf } from '../../common/errors.ts';
import { wait } from '../../common/wait.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import { type AgentBrowserLog, DEFAULT_TABLE_PAGE_ROWS } from '../../page-automation/index.ts';
import { ChromeToolError } from '../tool-error.ts';
import { type ChromeAddressPolicy, describeTab } from './address-policy.ts';
import type { ChromeTab, ChromeTabHost } from './chrome-tab.ts';
import { untilLoaded } from './navigation.ts';
import type { TabAccess } from './tab-access.ts';
import { chromeUnavailable } from './tab-errors.ts';
import type { TabGroups } from './tab-groups.ts';

export interface ChromeTabHostOptions {
  readonly access: TabAccess;
  readonly addresses: ChromeAddressPolicy;
  readonly groups: Pick<TabGroups, 'tabsOf' | 'notInGroup'>;
  readonly log: AgentBrowserLog;
}

const SNAPSHOT_MAX_CHARS = 60_000;
const YIELD_TIMEOUT_MS = 2000;
/**
 * Time between an input and the next look at the page. A click starts a navigation with a delay.
 */
const SETTLE_MS = 300;

export function createChromeTabHost(options: ChromeTabHostOptions): ChromeTabHost {
  const { access, addresses, groups, log } = options;
  /**
   * Class of the latest error from hiding or showing the overlay. Repeated errors are logged once.
   */
  let yieldFailure: string | undefined;

  /**
   * Hides the overlay, or shows it again. Pass no signal to show it, because it must come back even
   * if the call was cancelled.
   */
  async function yieldOverlay(
    { link, tabId }: ChromeTab,
    yielded: boolean,
    signal?: AbortSignal,
  ): Promise<void> {
    if (link.closed) {
      if (yielded) throw chromeUnavailable('extension-not-connected');
      return;
    }
    const exceeded = () => new Error('The bar did not move in time.');
    const limit = { milliseconds: YIELD_TIMEOUT_MS, exceeded, signal };
    try {
      await withTimeout(limit, (within) =>
        link.request('display.yield', { tabId, yielded }, within),
      );
      yieldFailure = undefined;
    } catch (error) {
      if (signal?.aborted) throw error;
      const failure = errorClassOf(error);
      if (failure !== yieldFailure) {
        const what = yielded ? 'stand down' : 'come back';
        log(`the float bar could not ${what}; tab=${tabId}`, failure);
      }
      yieldFailure = failure;
      if (!yielded) return;
      throw new ChromeToolError(
        'overlay-not-yielded',
        "Orvane AI's bar on the page did not step aside in time, so nothing was done (an input could have hit it). Try again; if it keeps failing, ask the user to reload the tab.",
      );
    }
  }

  const host: ChromeTabHost = {
    snapshotMaxChars: SNAPSHOT_MAX_CHARS,
    clicksByCoordinates: true,
    tablePageRows: DEFAULT_TABLE_PAGE_ROWS,
    /** The user may take the tab back at any moment, even during a command. */
    async command(tab, method, parameters, signal) {
      const isInSession = () => groups.tabsOf(tab.sessionId).includes(tab);
      try {
        if (isInSession()) return await access.command(tab, method, parameters, signal);
      } catch (error) {
        if (isInSession()) throw error;
      }
      throw groups.notInGroup(tab.sessionId, tab.tabId);
    },
    pageInfo: ({ url, title }) => ({ url, title }),
    assertAddress: addresses.assertAddress,
    assertReadable: addresses.assertReadable,

    async withoutOverlay(tab, signal, run) {
      try {
        await yieldOverlay(tab, true, signal);
        return await run();
      } finally {
        await yieldOverlay(tab, false);
      }
    },

    async focusTab(tab, signal) {
      try {
        const parameters = { tabId: tab.tabId, unlessInUse: true };
        await access.request(tab.link, 'tabs.focus', parameters, signal);
      } catch (error) {
        signal.throwIfAborted();
        log(`could not bring the tab forward; ${describeTab(tab)}`, errorClassOf(error));
      }
    },

    isReloading: access.isReloading,
    async leavePage({ link, tabId }, url, signal) {
      return Object(await access.request(link, 'tabs.navigate', { tabId, url }, signal));
    },

    async settle(tab: ChromeTab, signal) {
      const { url } = tab;
      await wait(SETTLE_MS, signal);
      await access.untilFramesLoaded(tab, signal);
      await untilLoaded({ host, tab, signal });
      if (tab.url !== url) tab.refs = new Map();
    },
  };
  return Object.freeze(host);
}
