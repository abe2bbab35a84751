import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createQueue } from '../../common/queue.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { awakeTimeout } from '../../common/wait.ts';
import { APP_PARTITION } from '../platform.ts';
import { evaluateInPage } from './evaluate.ts';
import {
  type NewView,
  type OuterEvent,
  type OuterOperations,
  type OuterPageOptions,
  parseOuterEvent,
} from './outer-channel.ts';
import { OUTER_HOST, OUTER_ORIGIN, VIEW_ADDRESS, VIEW_PATH } from './outer-server.ts';
import type { ProtocolSession } from './protocol.ts';
import type { BrowserProcess } from './start/browser-process.ts';
import type { PartitionFolders } from './start/partition-folders.ts';
import type { Targets } from './targets.ts';
import type { View } from './view.ts';
import { OFFSCREEN_POSITION } from './window-geometry.ts';

/** A browser window. It shows the outer page, which contains the views of all other pages. */
export interface BrowserWindow {
  readonly windowId: number;
  readonly targetId: string;
  readonly outerPage: ProtocolSession;
  /** View of the window's own page. */
  readonly mainView: View;
  openView(options: Omit<NewView, 'id'>): Promise<View>;
  systemDark(): boolean;
  onEvent(listener: (event: OuterEvent) => void): Unsubscribe;
  call<Name extends keyof OuterOperations>(
    name: Name,
    ...values: Parameters<OuterOperations[Name]>
  ): Promise<Awaited<ReturnType<OuterOperations[Name]>>>;
}

export interface BrowserWindowsOptions {
  /** Origin of the pages for which windows are opened. */
  readonly pageOrigin: string | undefined;
  readonly process: BrowserProcess;
  readonly targets: Targets;
  readonly outerScript: string;
  readonly outerOptions: OuterPageOptions;
  readonly partitionFolders: PartitionFolders;
}

const OPEN_TIMEOUT_MS = 60_000;
/** Interval at which a new window gets its script again until it reports that it is ready. */
const PREPARE_INTERVAL_MS = 1000;
/**
 * Target types of the outer page in a new and in an open window. Its installation uses another
 * type.
 */
const WINDOW_TYPES = ['page', 'app'];

/** Creates browser windows, each with the outer page and one view. */
export function createBrowserWindows(options: BrowserWindowsOptions) {
  const { process, targets } = options;
  const { connection, ended } = process;
  const { browser } = connection;
  const knownTargets = new Set<string>();
  const views = new Set<View>();
  const enqueue = createQueue();
  let isLaunching = false;

  async function open(): Promise<BrowserWindow> {
    isLaunching = true;
    const timeout = AbortSignal.any([ended, awakeTimeout(OPEN_TIMEOUT_MS)]);
    const targetId = await launchOuterPage(timeout).finally(() => {
      isLaunching = false;
    });
    const [outerPage, { windowId }] = await Promise.all([
      connection.attach(targetId),
      browser.send('Browser.getWindowForTarget', { targetId }),
    ]);
    // The new window is still empty, so it must stay off the screen.
    browser.tell('Browser.setWindowBounds', { windowId, bounds: OFFSCREEN_POSITION });

    const events = createSignal<[OuterEvent]>(() => {});
    const ready = Promise.withResolvers<void>();
    let systemDark = false;
    outerPage.on('Runtime.bindingCalled', ({ payload }) => {
      const event = parseOuterEvent(payload);
      if (event.type === 'system-theme') {
        systemDark = event.dark;
        ready.resolve();
      }
      events.emit(event);
    });
    const prepare = () => {
      outerPage.tell('Page.enable');
      outerPage.tell('Runtime.enable');
      outerPage.tell('Runtime.addBinding', { name: 'tellProcess' });
      outerPage.tell('Page.addScriptToEvaluateOnNewDocument', {
        source: runInOuterPage(options.outerScript, options.outerOptions),
        runImmediately: true,
      });
      checkPolicy(outerPage).catch(ready.reject);
    };
    prepare();
    // On a very busy computer, the page once started without the script.
    const repeat = setInterval(prepare, PREPARE_INTERVAL_MS);
    const openTimeout = once(awakeTimeout(OPEN_TIMEOUT_MS), 'abort');
    await Promise.race([ready.promise, outerPage.ended, openTimeout]).finally(() =>
      clearInterval(repeat),
    );

    const call: BrowserWindow['call'] = (operation, ...values) =>
      evaluateInPage(outerPage, `outer.${operation}(${toArguments(values)})`);

    // Created only once, because each reaction to `ended` is kept until the window is closed.
    const windowClosed = outerPage.ended.then(() => undefined);

    async function openView(view: Omit<NewView, 'id'>): Promise<View> {
      const { partition } = view;
      options.partitionFolders.prepare(partition);
      const isMainView = view.position.layer === 'page' && options.pageOrigin !== undefined;
      const start = isMainView ? `${options.pageOrigin}${VIEW_PATH}` : VIEW_ADDRESS;
      const id = start + randomUUID();
      const timeout = AbortSignal.any([ended, awakeTimeout(OPEN_TIMEOUT_MS)]);
      const found = targets.find(({ url }) => url === id, timeout);
      // In parallel, so that a rejection of either one is handled.
      const [target] = await Promise.all([
        Promise.race([found, windowClosed]),
        call('openView', { id, ...view }),
      ]);
      if (!target) throw new Error('The window was closed while a view opened.');
      const session = await connection.attach(target.targetId);
      const onElement = (expression: string) =>
        evaluateInPage<never>(outerPage, `view(${JSON.stringify(id)}).${expression}`);
      /** Ends a subscription at the window, or at the browser, when the view is closed. */
      const untilClosed = (unsubscribe: Unsubscribe): Unsubscribe => {
        void session.ended.then(unsubscribe);
        return unsubscribe;
      };
      const opened: View = {
        partition,
        session,
        frameId: target.targetId,
        onEvent: (listener) =>
          untilClosed(
            events.subscribe((event) => {
              if (event.type === 'view' && event.id === id) listener(event.event);
            }),
          ),
        onCrashed: (listener) => untilClosed(targets.onCrashed(target.targetId, listener)),
        call: (operation, ...values) =>
          onElement(`operations.${operation}(${toArguments(values)})`),
        tell: (operation, ...values) => void opened.call(operation, ...values).catch(() => {}),
        close() {
          views.delete(opened);
          opened.tell('close');
        },
        filter: (script, facts) =>
          onElement(`filter((decideBy) => {${script}\n}, ${JSON.stringify(facts)})`),
      };
      // Without a zoom of its own, the view would follow the zoom of the window.
      opened.tell('setZoom', 1);
      views.add(opened);
      void session.ended.then(() => {
        views.delete(opened);
        options.partitionFolders.check(partition);
      });
      return opened;
    }

    const mainView = await openView({ partition: APP_PARTITION, position: { layer: 'page' } });
    return {
      windowId,
      targetId,
      outerPage,
      mainView,
      openView,
      systemDark: () => systemDark,
      onEvent: events.subscribe,
      call,
    };
  }

  /**
   * Returns the target of the new outer page, which exists before the browser reports the launch as
   * done.
   */
  async function launchOuterPage(timeout: AbortSignal): Promise<string> {
    const app = { manifestId: OUTER_ORIGIN };
    const launched = browser.send('PWA.launch', app).catch(async () => {
      // Only a new profile needs this.
      const installUrlOrBundleUrl = `http://${OUTER_HOST}`;
      await browser.send('PWA.install', { ...app, installUrlOrBundleUrl });
      await browser.send('PWA.launch', app);
    });
    const found = targets.find(
      ({ url, type, targetId }) =>
        url.startsWith(OUTER_ORIGIN) && WINDOW_TYPES.includes(type) && !knownTargets.has(targetId),
      timeout,
    );
    const { targetId } = await Promise.race([found, launched.then(() => found)]);
    knownTargets.add(targetId);
    return targetId;
  }

  return {
    /** Opens one window at a time, because the new one is only recognized by an unknown target. */
    open: () => enqueue(open),
    /** Returns true until the browser has created the window that `open` has requested. */
    isLaunching: () => isLaunching,
    /** Returns any open view of the partition. */
    viewIn: (partition: string) => [...views].find((view) => view.partition === partition),
  };
}

/** Throws an error if a policy of the user's company blocks the address of the outer page. */
async function checkPolicy(outerPage: ProtocolSession): Promise<void> {
  const { frameTree } = await outerPage.send('Page.getFrameTree');
  if (frameTree.frame.unreachableUrl === undefined) return;
  const text = await evaluateInPage<string>(outerPage, 'document.documentElement.textContent');
  const [code] = /ERR_BLOCKED_BY_ADMINISTRATOR/.exec(text) ?? [];
  if (code) throw new Error(`The browser does not open the window's page: ${code}`);
}

/**
 * Returns code that runs the script once the outer page has a body. A new window first shows
 * another document.
 */
function runInOuterPage(script: string, options: OuterPageOptions): string {
  return `if (location.protocol === 'isolated-app:') {
    const run = () => {
      if (!globalThis.outer) ((options) => {${script}})(${JSON.stringify(options)});
    };
    if (document.body) run();
    else document.addEventListener('DOMContentLoaded', run);
  }`;
}

function toArguments(values: readonly unknown[]): string {
  return values.map((value) => JSON.stringify(value)).join();
}
