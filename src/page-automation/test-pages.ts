import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { eventually } from '../../tests/support/until.ts';
import type { GuestHost, GuestTab } from '../browser/actions/guest-host.ts';
import { createSeparateClipboard } from '../common/separate-clipboard.ts';
import { createTestBrowser, openSite } from '../platform/chromium/test-browser.ts';
import type { DevTools } from '../platform/index.ts';
import type { ActionArguments, PageAction } from './actions/page-host.ts';
import type { CdpTransport } from './cdp-transport.ts';
import { type AutomatedPage, attachToPage, interceptFileDialog } from './file-and-print-dialogs.ts';

/** Real pages in a browser without the app, for tests of the agent's actions. */
export interface TestPages {
  /** Opens a tab with this HTML. Each document has its own address. */
  open(html: string): Promise<TestPage>;
  end(): Promise<void>;
}

export interface TestPage {
  readonly host: GuestHost;
  readonly tab: GuestTab;
  /** Navigates to a new document with this HTML. */
  show(html: string): Promise<void>;
  /** Returns the awaited value of an expression in the page. */
  evaluate(expression: string): Promise<unknown>;
  /** Adds the element that the expression returns to the tab's refs, as a snapshot would. */
  refTo(expression: string): Promise<string>;
  /** Runs an action of the agent, which is never cancelled. */
  run<Result extends object>(
    action: (...values: Parameters<PageAction<GuestHost, GuestTab>>) => Promise<Result>,
    values?: ActionArguments,
  ): Promise<Result>;
}

const SETTLE_MS = 50;

/** The browser starts when the first page opens. */
export function createTestPages(): TestPages {
  const browser = createTestBrowser();
  let started: ReturnType<typeof start> | undefined;
  let documents = 0;

  async function start() {
    await browser.host.start();
    const shown = new Map<string, string>();
    const site = await openSite((path, response) => {
      response.end(`<!doctype html><meta charset="utf-8">${shown.get(path) ?? ''}`);
      return true;
    });
    const window = browser.open();
    window.show();
    return { window, site, shown };
  }

  async function open(html: string): Promise<TestPage> {
    started ??= start();
    const { window, site, shown } = await started;
    const filter = { script: 'decideBy(() => undefined)', facts: undefined };
    const guest = await window.openGuest({ partition: 'test', filter });
    guest.setAgentClipboard(createSeparateClipboard(assert.ifError));
    const devTools = await guest.openDevTools();
    const tab: GuestTab = {
      sessionId: 'test',
      workspaceKey: 'session:test',
      guest,
      refs: new Map(),
      blocked: undefined,
    };
    const automated = { cdp: createTransport(devTools), target: 'page' };
    await attachToPage(automated);
    const host = createHost(devTools, automated);
    const page: TestPage = {
      host,
      tab,
      async show(html) {
        const path = `/${++documents}`;
        shown.set(path, html);
        await guest.load(site.origin + path);
      },
      async evaluate(expression) {
        const options = { expression, awaitPromise: true, returnByValue: true };
        const response = Object(await devTools.send('Runtime.evaluate', options));
        if (response.exceptionDetails) {
          throw new Error(response.exceptionDetails.exception?.description);
        }
        return response.result.value;
      },
      async refTo(expression) {
        const { result } = Object(await devTools.send('Runtime.evaluate', { expression }));
        const { objectId } = result;
        const { node } = Object(await devTools.send('DOM.describeNode', { objectId }));
        const ref = `e${tab.refs.size + 1}`;
        tab.refs = new Map([...tab.refs, [ref, node.backendNodeId]]);
        return ref;
      },
      run: (action, values = {}) =>
        action({ host, tab, signal: new AbortController().signal }, values),
    };
    await page.show(html);
    return page;
  }

  return {
    open,
    async end() {
      const site = (await started)?.site;
      await browser.end();
      site?.close();
    },
  };
}

function createTransport(devTools: DevTools): CdpTransport {
  return {
    targets: async () => [],
    isAttached: () => true,
    attach: async () => {},
    detach: async () => {},
    send: async (_target, method, parameters) => Object(await devTools.send(method, parameters)),
    subscribe: (listener) =>
      devTools.onEvent((method, params) =>
        listener({ kind: 'event', targetId: 'page', method, params }),
      ),
  };
}

/** Removes members that are null, as commands sent by an extension lose them, too. */
function withoutNulls(parameters: object | undefined): object | undefined {
  const text = JSON.stringify(parameters, (_name, value) => value ?? undefined);
  return text && JSON.parse(text);
}

function createHost(devTools: DevTools, page: AutomatedPage): GuestHost {
  const pageInfo = ({ guest }: GuestTab) => ({ url: guest.address, title: guest.title });
  return {
    snapshotMaxChars: 60_000,
    clicksByCoordinates: false,
    tablePageRows: 50,
    settleMs: SETTLE_MS,
    async command(_tab, method, parameters, signal) {
      signal.throwIfAborted();
      return Object(await devTools.send(method, withoutNulls(parameters), { signal }));
    },
    pageInfo,
    assertRendering() {},
    async afterInput(tab) {
      await sleep(SETTLE_MS);
      await eventually(() => !tab.guest.loading);
      return { ...pageInfo(tab), ...(tab.blocked && { note: tab.blocked }) };
    },
    pause: (milliseconds, signal) => sleep(milliseconds, undefined, { signal }),
    within: (call, signal) => call({ signal }),
    highRiskRequest: async () => undefined,
    assertConfirmed: async () => undefined,
    catchFileDialog: (_tab, click) => interceptFileDialog(page, click, { willAnswer: true }),
  };
}
