import { errorClassOf } from '../../common/errors.ts';
import { isCount } from '../../common/records.ts';
import { createSignal, type Signal } from '../../common/signal.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import {
  AgentBrowserError,
  type AgentBrowserLog,
  attachToPage,
  type CdpTransport,
  trackFrameLoads,
} from '../../page-automation/index.ts';
import type { ChromeConnection } from '../connection.ts';
import type { ChromeOperations } from '../session/operations.ts';
import { ChromeToolError } from '../tool-error.ts';
import type { ChromeTab } from './chrome-tab.ts';
import { attachFailure, commandFailure, requestFailure } from './command-failures.ts';
import { type CrashTracker, trackCrashes } from './crash-tracker.ts';
import { createExtensionCdpTransport } from './extension-transport.ts';
import { type PageDialogTracker, trackPageDialogs } from './page-dialog-tracker.ts';
import { trackReloads } from './reload-tracker.ts';
import { chromeUnavailable } from './tab-errors.ts';

export interface TabAccessOptions {
  readonly operations: Pick<ChromeOperations, 'agentInput' | 'isAtWork'>;
  readonly log: AgentBrowserLog;
}

/**
 * Sends commands to pages and requests to the extension. Their errors are worded for the agent.
 */
export interface TabAccess {
  transportOf(link: ChromeConnection): CdpTransport;
  command(
    tab: ChromeTab,
    method: string,
    parameters: object | undefined,
    signal: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>>;
  request(
    link: ChromeConnection,
    method: string,
    parameters: Readonly<Record<string, unknown>>,
    signal?: AbortSignal,
  ): Promise<unknown>;
  detach(tab: ChromeTab): void;
  isReloading(tab: ChromeTab): boolean;
  untilFramesLoaded(tab: ChromeTab, signal: AbortSignal): Promise<void>;
  /**
   * Returns what the agent has caused without a visible change in the page. Each note is returned
   * once.
   */
  takeNotes(tab: ChromeTab): readonly string[];
  /** Called for each tab when the user cancels Chrome's debugging bar. */
  readonly onCancelled: Signal<[link: ChromeConnection, tabId: number]>['subscribe'];
}

interface LinkServices {
  readonly cdp: CdpTransport;
  readonly dialogs: PageDialogTracker;
  readonly crashes: CrashTracker;
  readonly isReloading: (targetId: string) => boolean;
  readonly untilFramesLoaded: ReturnType<typeof trackFrameLoads>;
}

/** Timeout for one page command or one extension request. */
const COMMAND_TIMEOUT_MS = 15_000;
/** Timeout for a command to a page that already showed a dialog before. */
const DIALOG_TIMEOUT_MS = 2000;
/**
 * Script that opens popup windows as tabs in the session's group, behind the user's own tab. A
 * popup window would take the keyboard focus from the user, and cannot be in a tab group.
 */
const POPUPS_AS_TABS = {
  source: `{
    const own = open.own ?? open;
    const openTab = (url, target, features) =>
      own(url, target, String(features).match(/noopener|noreferrer/g)?.join());
    open = Object.assign(openTab, { own });
  }`,
  runImmediately: true,
};
/** Commands that also work after a crash, because the browser process handles them. */
const WORKS_AFTER_CRASH = /^Page\.(navigate|getNavigationHistory)/;
const CANCELLED_BY_USER = 'canceled_by_user';
/** Commands and mouse events that take effect only when the page is rendered. */
const NEEDS_RENDERING = new Set(['Page.captureScreenshot', 'mouseMoved', 'mouseWheel']);
/** The smallest and slowest screencast that Chrome accepts. */
const MINIMAL_SCREENCAST = {
  format: 'jpeg',
  quality: 1,
  maxWidth: 10,
  maxHeight: 10,
  everyNthFrame: 1000,
};

export function createTabAccess({ operations, log }: TabAccessOptions): TabAccess {
  const cancelled = createSignal<[link: ChromeConnection, tabId: number]>((error) =>
    log('handing pages back failed', errorClassOf(error)),
  );
  const servicesByLink = new WeakMap<ChromeConnection, LinkServices>();
  const attaching = new Map<ChromeTab, Promise<void>>();

  function servicesOf(link: ChromeConnection): LinkServices {
    const known = servicesByLink.get(link);
    if (known) return known;
    const cdp = createExtensionCdpTransport(link);
    const dialogs = trackPageDialogs({ cdp, isAgentAtWork: operations.isAtWork, log });
    const services: LinkServices = {
      cdp,
      dialogs,
      crashes: trackCrashes(cdp),
      isReloading: trackReloads(cdp),
      untilFramesLoaded: trackFrameLoads(cdp),
    };
    servicesByLink.set(link, services);
    cdp.subscribe((event) => {
      if (event.kind === 'detached' && event.reason === CANCELLED_BY_USER) {
        cancelled.emit(link, Number(event.targetId));
      }
    });
    return services;
  }

  /**
   * Attaches the debugger. If the caller cancels, the attachment still completes and serves the
   * next command.
   */
  function attach(tab: ChromeTab): Promise<void> {
    const { cdp, target } = tab;
    const attached = async () => {
      await attachToPage(tab);
      cdp.send(target, 'Inspector.enable').catch(() => {});
      cdp.send(target, 'Page.addScriptToEvaluateOnNewDocument', POPUPS_AS_TABS).catch(() => {});
      // Without focus emulation, a background tab drops clicks. Wait for the result: if the page is
      // left before, Chrome does not respond to any later command.
      const focus = { enabled: true };
      await cdp.send(target, 'Emulation.setFocusEmulationEnabled', focus);
      servicesOf(tab.link).dialogs.forget(target);
    };
    const begun = attaching.get(tab) ?? attached().finally(() => attaching.delete(tab));
    attaching.set(tab, begun);
    return begun;
  }

  async function send(
    tab: ChromeTab,
    method: string,
    parameters: object | undefined,
    signal: AbortSignal,
  ): Promise<Readonly<Record<string, unknown>>> {
    const { cdp, target, tabId, link } = tab;
    if (/^(Input|Page\.navigate)/.test(method)) servicesOf(link).dialogs.expectLeaving(target);
    const command = () => cdp.send(target, method, parameters, { signal });
    const run = () =>
      method.startsWith('Input.') ? operations.agentInput(tabId, command) : command();
    const { type } = Object(parameters);
    if (!NEEDS_RENDERING.has(type ?? method)) return run();
    // Chrome draws a background tab only during a screencast.
    cdp.send(target, 'Page.startScreencast', MINIMAL_SCREENCAST).catch(() => {});
    try {
      return await run();
    } finally {
      cdp.send(target, 'Page.stopScreencast').catch(() => {});
    }
  }

  async function request(
    link: ChromeConnection,
    method: string,
    parameters: Readonly<Record<string, unknown>>,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const tabId = isCount(parameters.tabId) ? parameters.tabId : undefined;
    if (method === 'tabs.close') servicesOf(link).dialogs.expectLeaving(String(tabId));
    const exceeded = () =>
      method === 'tabs.close'
        ? notClosed(tabId)
        : new AgentBrowserError('timeout', 'Chrome did not answer in time; try again.');
    return withTimeout({ milliseconds: COMMAND_TIMEOUT_MS, exceeded, signal }, async () => {
      try {
        return await link.request(method, parameters, signal);
      } catch (error) {
        if (signal?.aborted) throw error;
        throw requestFailure(error, { link, method, tabId }, log);
      }
    });
  }

  return Object.freeze<TabAccess>({
    transportOf: (link) => servicesOf(link).cdp,
    request,

    async command(tab, method, parameters, signal) {
      const { cdp, target, link } = tab;
      if (link.closed) throw chromeUnavailable('extension-not-connected');
      const { dialogs, crashes } = servicesOf(link);
      if (WORKS_AFTER_CRASH.test(method)) crashes.forget(target);
      dialogs.closeDialog(target);
      const milliseconds = dialogs.hasOpenDialog(target) ? DIALOG_TIMEOUT_MS : COMMAND_TIMEOUT_MS;
      const exceeded = () => (dialogs.hasOpenDialog(target) ? dialogOpen(tab.tabId) : notInTime());
      const cancelledOrCrashed = AbortSignal.any([signal, crashes.signalOf(target)]);
      const limit = { milliseconds, exceeded, signal: cancelledOrCrashed };
      return withTimeout(limit, async () => {
        let failureOf = attachFailure;
        try {
          if (!cdp.isAttached(target)) await attach(tab);
          failureOf = commandFailure;
          return await send(tab, method, parameters, signal);
        } catch (error) {
          throw signal.aborted ? error : failureOf(error, tab, log);
        }
      });
    },

    detach(tab) {
      const leave = () => tab.cdp.detach(tab.target);
      void leave();
      // An attachment that is still in progress has to be undone when it completes.
      attaching.get(tab)?.then(leave, () => {});
    },
    isReloading: ({ link, target }) => servicesOf(link).isReloading(target),
    untilFramesLoaded: ({ link, target }, signal) =>
      servicesOf(link).untilFramesLoaded(target, signal),
    takeNotes: ({ link, target }) => servicesOf(link).dialogs.takeNotes(target),
    onCancelled: cancelled.subscribe,
  });
}

function notInTime(): AgentBrowserError {
  return new AgentBrowserError('timeout', 'the Chrome tab did not respond in time; try again.');
}

function dialogOpen(tabId: number): ChromeToolError {
  return new ChromeToolError(
    'dialog-open',
    `tab ${tabId} shows a dialog that blocks the page until the user answers it. Ask the user to answer it in Chrome, then call read_page to see the result.`,
  );
}

/** Chrome does not report that the user has chosen to stay on the page. */
function notClosed(tabId: number | undefined): ChromeToolError {
  return new ChromeToolError(
    'not-closed',
    `tab ${tabId} is still open. It has unsaved changes, and the user has not agreed to leave the page. Leave the tab open, or ask the user.`,
  );
}
