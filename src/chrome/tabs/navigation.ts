import type { Protocol } from 'devtools-protocol';
import { errorClassOf } from '../../common/errors.ts';
import { isFiniteNumber, isRecord, isText, nonEmptyText } from '../../common/records.ts';
import { wait } from '../../common/wait.ts';
import {
  type ActionContext,
  AgentBrowserError,
  type AgentBrowserLog,
  evaluate,
  hostOf,
  type PageInfo,
  sendCommand,
} from '../../page-automation/index.ts';
import { ChromeToolError } from '../tool-error.ts';
import { type ChromeAddressPolicy, describeTab } from './address-policy.ts';
import type { ChromeTab, ChromeTabHost } from './chrome-tab.ts';
import { PageNotDebuggable } from './command-failures.ts';

export interface NavigationResult extends PageInfo {
  readonly tabId: number;
  /** Tells the agent why the tab still shows the previous page. */
  readonly note?: string;
}

export interface NavigationOptions {
  readonly host: ChromeTabHost;
  readonly addresses: ChromeAddressPolicy;
  readonly log: AgentBrowserLog;
}

export type Navigate = (
  tab: ChromeTab,
  target: string,
  signal: AbortSignal,
) => Promise<NavigationResult>;

/** Outcome of a navigation. After "unconfirmed", the tab may still show the previous page. */
type NavigationOutcome = 'begun' | 'unconfirmed' | 'no-page' | 'download';

const BLANK = 'about:blank';
const LOAD_TIMEOUT_MS = 45_000;
const LOAD_POLL_MS = 200;
/**
 * Timeout for images and trackers of a page that can be read already. Some never finish loading.
 */
const SUBRESOURCE_TIMEOUT_MS = 3000;
const STAYED =
  'The tab still shows the previous page. Either the address returned no page, or the previous page has unsaved changes.';
const LOAD_STATE =
  '() => ({ state: document.readyState, url: location.href, title: document.title })';

type ChromeTabContext = ActionContext<ChromeTabHost, ChromeTab>;

/** Creates the function that opens an address, or goes "back" or "forward", if that is allowed. */
export function createTabNavigation({ host, addresses, log }: NavigationOptions): Navigate {
  const resultOf = ({ tabId, url, title }: ChromeTab) => ({ tabId, url, title });

  async function load(context: ChromeTabContext, address: string): Promise<NavigationOutcome> {
    const { tab } = context;
    addresses.assertTarget(tab, address);
    await addresses.assertReadable(tab, address);
    tab.refs = new Map();
    if (host.isReloading(tab)) await stopReloading(context);
    const response = await startNavigation(context, address);
    const failure = nonEmptyText(response.errorText);
    if (response.isDownload === true) return 'download';
    if (!failure) return 'begun';
    // Another page may have replaced it, or the previous page has unsaved changes.
    if (failure.includes('ERR_ABORTED')) return 'unconfirmed';
    const advice = failure.includes('AUTH_CREDENTIALS')
      ? 'The site asks for a user name and password: call request_handoff with reason "login" so that the user can sign in.'
      : 'Check the address, or tell the user if the site is unreachable.';
    throw new AgentBrowserError(
      'navigation-failed',
      `the page could not be loaded (${failure}). ${advice}`,
    );
  }

  async function goInHistory(context: ChromeTabContext, step: -1 | 1): Promise<NavigationOutcome> {
    const { tab, signal } = context;
    const { index, entries } = await historyOf(context);
    const entry = entries[index + step];
    if (!isRecord(entry) || !isFiniteNumber(entry.id) || !isText(entry.url)) return 'no-page';
    await addresses.assertReadable(tab, entry.url);
    tab.refs = new Map();
    await sendCommand(context, 'Page.navigateToHistoryEntry', { entryId: entry.id });
    // The command returns before the navigation begins, while the old page still looks complete.
    const hasHistoryMoved = async () => (await historyOf(context)).index === index + step;
    await until(hasHistoryMoved, signal);
    // The old page may ask the user whether to leave it, although Chrome has already changed its
    // history.
    return entry.url === tab.url ? 'begun' : 'unconfirmed';
  }

  /**
   * Waits until the page has loaded. Leaves it again if a redirect has led to a forbidden address.
   */
  async function finishNavigation(context: ChromeTabContext): Promise<void> {
    const { tab } = context;
    try {
      if (!(await untilLoaded(context))) throw pageNotResponding();
      log(`navigated; ${describeTab(tab)} host=${hostOf(tab.url)}`);
      await addresses.assertReadable(tab, tab.url);
    } catch (error) {
      const isRefused =
        error instanceof AgentBrowserError && ['blocked-url', 'site-blocked'].includes(error.code);
      if (isRefused) await leavePage(tab);
      throw error;
    }
  }

  /** Opens a blank page, even if the call was cancelled meanwhile. */
  async function leavePage(tab: ChromeTab): Promise<void> {
    const { signal } = new AbortController();
    const context = { host, tab, signal };
    const isBlank = async () => Object(await evaluate(context, LOAD_STATE, [])).url === BLANK;
    tab.refs = new Map();
    try {
      await startNavigation(context, BLANK);
      // For a moment, Chrome still reports the old address, for which the extension refuses
      // commands.
      await until(() => isBlank().catch(() => false), signal);
    } catch (error) {
      log(`leaving a blocked page failed; ${describeTab(tab)}`, errorClassOf(error));
    }
    Object.assign(tab, { url: BLANK, title: '' });
  }

  return async (tab, target, signal) => {
    const step = target === 'back' ? -1 : target === 'forward' ? 1 : undefined;
    const { url } = tab;
    const context = { host, tab, signal };
    const outcome = await (step ? goInHistory(context, step) : load(context, target));
    if (outcome === 'no-page') {
      const which = target === 'back' ? 'previous' : 'next';
      const note = `There is no ${which} page in this tab; nothing changed.`;
      return { ...resultOf(tab), note };
    }
    if (outcome === 'download') {
      const note =
        'This address is a file. Chrome is downloading it for the user, and the tab still shows the previous page.';
      return { ...resultOf(tab), note };
    }
    await finishNavigation(context);
    const hasStayed = outcome === 'unconfirmed' && tab.url === url;
    return { ...resultOf(tab), ...(hasStayed && { note: STAYED }) };
  };
}

/**
 * Stops a page that reloads itself endlessly, because its loads would replace every other one.
 * Opens a blank page while scripts are disabled.
 */
async function stopReloading(context: ChromeTabContext): Promise<void> {
  const { host, tab } = context;
  const method = 'Emulation.setScriptExecutionDisabled';
  await sendCommand(context, method, { value: true });
  try {
    // A load that has begun before may still replace the blank page.
    const isBlank = async () => {
      await startNavigation(context, BLANK);
      const { frameTree } = await sendCommand(context, 'Page.getFrameTree');
      return Object(frameTree).frame?.url === BLANK;
    };
    await until(isBlank, context.signal);
  } finally {
    // Enable scripts again even if the call was cancelled, because the user's pages need them.
    await host.command(tab, method, { value: false }, new AbortController().signal);
  }
}

/** Starts a navigation and returns Chrome's response. */
async function startNavigation(
  context: ChromeTabContext,
  url: string,
): Promise<Protocol.Page.NavigateResponse> {
  const { host, tab, signal } = context;
  try {
    return await sendCommand(context, 'Page.navigate', { url });
  } catch (error) {
    if (!(error instanceof PageNotDebuggable)) throw error;
    return host.leavePage(tab, url, signal);
  }
}

async function historyOf(context: ActionContext<ChromeTabHost, ChromeTab>) {
  const response = await sendCommand(context, 'Page.getNavigationHistory');
  const { currentIndex, entries } = response;
  return {
    index: isFiniteNumber(currentIndex) ? currentIndex : -1,
    entries: Array.isArray(entries) ? entries : [],
  };
}

/**
 * Waits until the page has loaded, or for the timeout. Returns false if the page never responded.
 */
export async function untilLoaded(
  context: ActionContext<ChromeTabHost, ChromeTab>,
): Promise<boolean> {
  const { tab, signal } = context;
  let hasResponded = false;
  const begun = performance.now();
  await until(async () => {
    const page = await evaluate(context, LOAD_STATE, []);
    if (!isRecord(page)) return false;
    hasResponded = true;
    if (isText(page.url)) tab.url = page.url;
    if (isText(page.title)) tab.title = page.title;
    const hasWaited = performance.now() - begun > SUBRESOURCE_TIMEOUT_MS;
    return page.state === 'complete' || (page.state === 'interactive' && hasWaited);
  }, signal);
  return hasResponded;
}

function pageNotResponding(): AgentBrowserError {
  return new AgentBrowserError(
    'timeout',
    'the page is not responding; it may be busy or very large. Call tabs_context to see which page the tab shows, wait a few seconds, then call read_page.',
  );
}

/**
 * Polls until the condition holds, or for the timeout. Errors of a page that is being replaced are
 * ignored.
 */
async function until(holds: () => Promise<boolean>, signal: AbortSignal): Promise<void> {
  const deadline = performance.now() + LOAD_TIMEOUT_MS;
  while (true) {
    const done = await holds().catch((error: unknown) => {
      if (signal.aborted || isFinal(error)) throw error;
      return false;
    });
    const left = deadline - performance.now();
    if (done || left <= 0) return;
    await wait(Math.min(LOAD_POLL_MS, left), signal);
    signal.throwIfAborted();
  }
}

function isFinal(error: unknown): boolean {
  if (error instanceof AgentBrowserError) return error.code !== 'timeout';
  return error instanceof ChromeToolError;
}
