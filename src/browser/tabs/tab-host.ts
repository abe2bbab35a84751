import { setTimeout as sleep } from 'node:timers/promises';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import type { Deadline } from '../../common/deadline.ts';
import { errorClassOf } from '../../common/errors.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type { AgentBrowserLog, SiteRuleStore } from '../../page-automation/index.ts';
import {
  AgentBrowserError,
  describeAgentBlock,
  hasTriedToPrint,
  interceptFileDialog,
  suppressFileDialogs,
  urlHost,
} from '../../page-automation/index.ts';
import { type AgentTab, type AgentTabHost, isTabGone, pageLost, visibleUrl } from './agent-tab.ts';
import { takeNotes } from './blocked-actions.ts';
import { type HandBackOptions, waitForHandBack } from './handoff.ts';
import type { HighRiskGate } from './high-risk-gate.ts';
import { assertSiteAccess } from './site-gate.ts';
import { attach } from './tab-lock.ts';

export interface TabHostOptions extends HandBackOptions {
  readonly siteRules: Pick<SiteRuleStore, 'decide'> | undefined;
  readonly gate: HighRiskGate;
  readonly protectedUrls: () => readonly string[];
  /** Asks the user to restore the window. */
  readonly onWindowHidden: () => void;
  readonly log: AgentBrowserLog;
  readonly settleMs: number;
  readonly snapshotMaxChars: number;
  readonly tablePageRows: number;
  readonly navigationTimeoutMs: number;
  readonly commandTimeoutMs: number;
  readonly userPauseTimeoutMs: number;
}

const PAUSE_GRACE_MS = 1000;
const NO_PRINTER =
  'The page tried to print. Printing is not available in this tab, so nothing was printed. If it is needed, ask the user to print the page in their own browser.';

/** Creates the object through which actions use the built-in browser. */
export function createTabHost(options: TabHostOptions): AgentTabHost {
  const { commandTimeoutMs, navigationTimeoutMs, settleMs, log } = options;
  const timeoutError = () =>
    new AgentBrowserError('timeout', 'the page did not respond in time; try again.');
  const userBusyError = () =>
    new AgentBrowserError(
      'unavailable',
      `the user is typing, has a menu open or works on this page in the ${BRAND_SHORT_NAME} window, so the page did not get the last input. Call browser_snapshot to see what is done, and try the rest again later.`,
    );

  function within<Result>(
    call: (deadline: Deadline) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result> {
    let awaited: 'user' | 'page' = 'page';
    const exceeded = () => (awaited === 'user' ? userBusyError() : timeoutError());
    const limit = { milliseconds: commandTimeoutMs, exceeded, signal };
    return withTimeout(limit, (limited, restartTimeout) => {
      const waitFor = (whom: typeof awaited) => {
        if (whom !== awaited) restartTimeout();
        awaited = whom;
      };
      return call({ signal: limited, waitFor });
    });
  }

  function pageInfo(tab: AgentTab) {
    if (isTabGone(tab)) throw pageLost();
    return { url: visibleUrl(tab.guest.address), title: tab.guest.title };
  }

  async function pause(milliseconds: number, signal: AbortSignal): Promise<void> {
    const limit = { milliseconds: milliseconds + PAUSE_GRACE_MS, exceeded: timeoutError, signal };
    await withTimeout(limit, () => sleep(milliseconds));
  }

  /** Waits for the current load. Resolves also if the load fails or takes too long. */
  async function untilLoaded({ guest, blocked }: AgentTab, signal: AbortSignal): Promise<void> {
    if (guest.destroyed || !guest.loading || blocked) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const endings = [
      guest.onChanged(() => {
        if (!guest.loading) resolve();
      }),
      guest.onRefused(({ resource }) => {
        if (resource === 'main-frame') resolve();
      }),
      guest.onClosed(resolve),
    ];
    const late = new Error('The page still loads.');
    const limit = { milliseconds: navigationTimeoutMs, exceeded: () => late, signal };
    try {
      await withTimeout(limit, () => promise);
    } catch (error) {
      if (error !== late) throw error;
    } finally {
      for (const end of endings) end();
    }
  }

  const host: AgentTabHost = Object.freeze<AgentTabHost>({
    settleMs,
    navigationTimeoutMs,
    snapshotMaxChars: options.snapshotMaxChars,
    clicksByCoordinates: false,
    tablePageRows: options.tablePageRows,
    protectedUrls: options.protectedUrls,
    log,
    within,
    pageInfo,
    pause,

    async untilPause({ guest }: AgentTab, isBeforeInput: boolean, signal) {
      const limit = { milliseconds: options.userPauseTimeoutMs, exceeded: userBusyError, signal };
      await withTimeout(limit, (limited) => guest.untilPause(isBeforeInput, limited));
    },
    async command(tab: AgentTab, method, parameters, signal) {
      if (isTabGone(tab)) throw pageLost();
      const { cdp, target } = tab;
      const send = async (deadline: Deadline) => {
        if (!cdp.isAttached(target)) await attach(tab, deadline.signal);
        return cdp.send(target, method, parameters, deadline);
      };
      return within(send, signal);
    },

    async afterInput(tab: AgentTab, signal) {
      await pause(settleMs, signal);
      await tab.guest.withoutDialogs(() => tab.untilFramesLoaded(tab.target, signal));
      await untilLoaded(tab, signal);
      const { blocked } = tab;
      if (blocked) {
        const why = describeAgentBlock(blocked);
        tab.notes.unshift(`A navigation this action started was refused. ${why}`);
      }
      // The input has had its effect, also if the page does not answer now.
      if (await hasTriedToPrint({ host, tab, signal }).catch(() => false))
        tab.notes.push(NO_PRINTER);
      return { ...pageInfo(tab), ...takeNotes(tab) };
    },

    assertRendering({ sessionId }) {
      if (!options.windowHidden()) return;
      log(`action refused while the window is hidden; session=${sessionId}`);
      try {
        options.onWindowHidden();
      } catch (error) {
        log('window-hidden notification failed', errorClassOf(error));
      }
      throw new AgentBrowserError(
        'window-hidden',
        `the ${BRAND_SHORT_NAME} window is minimized or hidden, so the browser tab cannot render: clicks, keys, scrolling and screenshots cannot work. Nothing was done. Tell the user: "请恢复 ${BRAND_SHORT_NAME} 窗口" (restore the ${BRAND_SHORT_NAME} window), then try again.`,
      );
    },

    assertSite: (tab, address, access) =>
      assertSiteAccess(tab, address, access, options.siteRules, log),
    highRiskRequest: (tab: AgentTab, action, values, host, target) =>
      options.gate.request({ tab, action, args: values, host }, target),
    assertConfirmed(tab: AgentTab, action, args, signal) {
      const write = { tab, action, args, host: urlHost(tab.guest.address) };
      return options.gate.assertConfirmed(host, write, signal);
    },
    async catchFileDialog(tab: AgentTab, click) {
      tab.catchesFileDialog = true;
      try {
        return await interceptFileDialog(tab, click, { willAnswer: true });
      } finally {
        tab.catchesFileDialog = false;
        // The user may have taken over the tab meanwhile.
        suppressFileDialogs(tab, tab.holder === 'agent');
      }
    },
    waitForHandBack: (tab, handoff, signal) => waitForHandBack(tab, handoff, signal, options),
  });
  return host;
}
