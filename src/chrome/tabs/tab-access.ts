import {
  AgentBrowserError,
  type AgentBrowserLog,
  attachQuietly,
  type CdpEvent,
  type CdpTransport,
} from '../../browser/index.ts';
import { errorClassOf } from '../../common/errors.ts';
import { isCount } from '../../common/records.ts';
import { createSignal, type Signal } from '../../common/signal.ts';
import { withLimit } from '../../common/time-limit.ts';
import type { ChromeConnection } from '../connection.ts';
import type { ChromeOperations } from '../session/operations.ts';
import { ChromeToolError } from '../tool-error.ts';
import type { ChromeTab } from './chrome-tab.ts';
import { createExtensionCdpTransport } from './extension-transport.ts';
import { attachFailure, commandFailure, requestFailure } from './link-failures.ts';
import { chromeUnavailable } from './refusals.ts';

export interface TabAccessOptions {
  readonly operations: Pick<ChromeOperations, 'agentInput'>;
  readonly log: AgentBrowserLog;
}

/** The way to a tab's page, and to what the extension does with tabs. Failures are worded for the agent. */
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
  /** The person has cancelled the bar by which Chrome says that it is being driven. Told for each tab. */
  readonly onCancelled: Signal<[link: ChromeConnection, tabId: number]>['subscribe'];
}

interface Way {
  readonly cdp: CdpTransport;
  /** The pages that show a dialog: nothing moves there until it is answered. */
  readonly asking: Set<string>;
}

/** Of one command in a page, and of one request to the extension. */
const COMMAND_TIMEOUT_MS = 15_000;
/** Whoever comes to a page that shows a dialog already need not wait for the person again. */
const DIALOG_TIMEOUT_MS = 2000;
/**
 * A small window would take the keyboard from the person, and cannot be among the agent's tabs. As a tab it
 * is, and lies behind the person's own.
 */
const NO_POPUPS = {
  source: `{
    const own = open.own ?? open;
    const openTab = (url, target, features) =>
      own(url, target, String(features).match(/noopener|noreferrer/g)?.join());
    open = Object.assign(openTab, { own });
  }`,
  runImmediately: true,
};
const CANCELLED_BY_USER = 'canceled_by_user';
/** Commands, and events of the mouse, that come to something only when the page is next drawn. */
const DONE_WHEN_DRAWN = new Set(['Page.captureScreenshot', 'mouseMoved', 'mouseWheel']);
/** As small and as rare as can be asked for. */
const TINY_FILM = { format: 'jpeg', quality: 1, maxWidth: 10, maxHeight: 10, everyNthFrame: 1000 };

export function createTabAccess({ operations, log }: TabAccessOptions): TabAccess {
  const cancelled = createSignal<[link: ChromeConnection, tabId: number]>((error) =>
    log('handing pages back failed', errorClassOf(error)),
  );
  const ways = new WeakMap<ChromeConnection, Way>();
  const attaching = new Map<ChromeTab, Promise<void>>();

  function wayOf(link: ChromeConnection): Way {
    const known = ways.get(link);
    if (known) return known;
    const way: Way = { cdp: createExtensionCdpTransport(link), asking: new Set() };
    ways.set(link, way);
    way.cdp.subscribe((event) => {
      followDialogs(link, way, event);
      if (event.kind === 'detached' && event.reason === CANCELLED_BY_USER) {
        cancelled.emit(link, Number(event.targetId));
      }
    });
    return way;
  }

  /** The person has to answer it, and would not see it in a tab that lies behind another. */
  function followDialogs(link: ChromeConnection, { asking }: Way, event: CdpEvent): void {
    const { kind, targetId } = event;
    if (kind === 'detached' || event.method === 'Page.javascriptDialogClosed') {
      asking.delete(targetId);
    } else if (event.method === 'Page.javascriptDialogOpening') {
      asking.add(targetId);
      log(`a page waits for the user's answer; tab=${targetId}`);
      request(link, 'tabs.focus', { tabId: Number(targetId) }).catch(() => {});
    }
  }

  /** One that nobody waits for any more still comes to be, and serves the next command. */
  function attach(tab: ChromeTab): Promise<void> {
    const { cdp, target } = tab;
    const attached = async () => {
      await attachQuietly(tab);
      cdp.send(target, 'Page.addScriptToEvaluateOnNewDocument', NO_POPUPS).catch(() => {});
      // Else a tab that the person does not look at loses the clicks that it gets. A page that is left
      // before this is answered would answer nothing more.
      const focus = { enabled: true };
      await cdp.send(target, 'Emulation.setFocusEmulationEnabled', focus);
      // A page that answers shows no dialog: the person may have closed it while nobody was told.
      wayOf(tab.link).asking.delete(target);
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
    const { cdp, target, tabId } = tab;
    const command = () => cdp.send(target, method, parameters, signal);
    const run = () =>
      method.startsWith('Input.') ? operations.agentInput(tabId, command) : command();
    const { type } = Object(parameters);
    if (!DONE_WHEN_DRAWN.has(type ?? method)) return run();
    // A tab that nobody looks at is drawn only while it is filmed.
    cdp.send(target, 'Page.startScreencast', TINY_FILM).catch(() => {});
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
    const exceeded = () =>
      tabId !== undefined && wayOf(link).asking.has(String(tabId))
        ? dialogOpen(tabId)
        : new AgentBrowserError('timeout', 'Chrome did not answer in time; try again.');
    return withLimit({ milliseconds: COMMAND_TIMEOUT_MS, exceeded, signal }, async () => {
      try {
        return await link.request(method, parameters, signal);
      } catch (error) {
        if (signal?.aborted) throw error;
        throw requestFailure(error, { link, method, tabId }, log);
      }
    });
  }

  return Object.freeze<TabAccess>({
    transportOf: (link) => wayOf(link).cdp,
    request,

    async command(tab, method, parameters, signal) {
      const { cdp, target, link } = tab;
      if (link.closed) throw chromeUnavailable('extension-not-connected');
      const { asking } = wayOf(link);
      const milliseconds = asking.has(target) ? DIALOG_TIMEOUT_MS : COMMAND_TIMEOUT_MS;
      const exceeded = () => (asking.has(target) ? dialogOpen(tab.tabId) : notInTime());
      const limit = { milliseconds, exceeded, signal };
      return withLimit(limit, async () => {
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
      // One that is still on its way comes too late for everybody.
      attaching.get(tab)?.then(leave, () => {});
    },
    onCancelled: cancelled.subscribe,
  });
}

function notInTime(): AgentBrowserError {
  return new AgentBrowserError('timeout', 'the Chrome tab did not respond in time; try again.');
}

function dialogOpen(tabId: number): ChromeToolError {
  return new ChromeToolError(
    'dialog-open',
    `the page in tab ${tabId} shows a dialog of its own and goes on only when the user has answered it. The tab was brought forward for them. Ask them to answer it, then call read_page to see what was done.`,
  );
}
