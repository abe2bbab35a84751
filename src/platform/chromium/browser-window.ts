import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createQueue } from '../../common/queue.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { awakeTimeout } from '../../common/wait.ts';
import { APP_PARTITION } from '../platform.ts';
import type { BrowserProcess } from './browser-process.ts';
import { removeDesktopIcon } from './desktop-icon.ts';
import { evaluateInPage } from './evaluate.ts';
import {
  type NewView,
  type OuterEvent,
  type OuterOperations,
  type OuterPageOptions,
  parseOuterEvent,
} from './outer-channel.ts';
import { OUTER_HOST, OUTER_ORIGIN, VIEW_ADDRESS } from './outer-server.ts';
import type { PartitionFolders } from './partition-folders.ts';
import type { ProtocolSession } from './protocol.ts';
import type { Targets } from './targets.ts';
import type { View } from './view.ts';
import { OFFSCREEN_POSITION } from './window-geometry.ts';

/** A window of the browser with the outer page in it, and the views that the outer page holds. */
export interface BrowserWindow {
  readonly windowId: number;
  readonly targetId: string;
  readonly outerPage: ProtocolSession;
  /** Of the page that the window is there for. */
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
  readonly process: BrowserProcess;
  readonly targets: Targets;
  readonly outerScript: string;
  readonly outerOptions: OuterPageOptions;
  readonly partitionFolders: PartitionFolders;
}

const OPEN_LIMIT = 60_000;
/** A window's page, as it begins and as it stays. The installation loads the same address unseen. */
const WINDOW_TYPES = ['page', 'app'];

/** Opens windows, each with its outer page and a view in it. */
export function createBrowserWindows(options: BrowserWindowsOptions) {
  const { process, targets } = options;
  const { connection, ended } = process;
  const { browser } = connection;
  const opened = new Set<string>();
  const views = new Set<View>();
  const inTurn = createQueue();

  async function open(): Promise<BrowserWindow> {
    const targetId = await launch(AbortSignal.any([ended, awakeTimeout(OPEN_LIMIT)]));
    const [outerPage, { windowId }] = await Promise.all([
      connection.attach(targetId),
      browser.send('Browser.getWindowForTarget', { targetId }),
    ]);
    // It is there long before it has anything to show.
    browser.tell('Browser.setWindowBounds', { windowId, bounds: OFFSCREEN_POSITION });

    const events = createSignal<[OuterEvent]>(() => {});
    const stands = Promise.withResolvers<void>();
    let systemDark = false;
    outerPage.on('Runtime.bindingCalled', ({ payload }) => {
      const event = parseOuterEvent(payload);
      if (event.type === 'system-theme') {
        systemDark = event.dark;
        stands.resolve();
      }
      events.emit(event);
    });
    outerPage.tell('Page.enable');
    outerPage.tell('Runtime.enable');
    outerPage.tell('Runtime.addBinding', { name: 'tellProcess' });
    outerPage.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: whenOuterPageStands(options.outerScript, options.outerOptions),
      runImmediately: true,
    });

    const call: BrowserWindow['call'] = (operation, ...values) =>
      evaluateInPage(outerPage, `outer.${operation}(${written(values)})`);

    // Created only once, because each reaction to `ended` is kept until the window is closed.
    const windowClosed = outerPage.ended.then(() => undefined);

    async function openView(wanted: Omit<NewView, 'id'>): Promise<View> {
      const { partition } = wanted;
      options.partitionFolders.prepare(partition);
      const id = VIEW_ADDRESS + randomUUID();
      const limit = AbortSignal.any([ended, awakeTimeout(OPEN_LIMIT)]);
      const found = targets.find(({ url }) => url === id, limit);
      // Together: when one fails, nobody would hear of the other.
      const [target] = await Promise.all([
        Promise.race([found, windowClosed]),
        call('openView', { id, ...wanted }),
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
      const view: View = {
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
        call: (operation, ...values) => onElement(`operations.${operation}(${written(values)})`),
        tell: (operation, ...values) => void view.call(operation, ...values).catch(() => {}),
        close() {
          views.delete(view);
          view.tell('close');
        },
        filter: (script, facts) =>
          onElement(`filter((decideBy) => {${script}\n}, ${JSON.stringify(facts)})`),
      };
      // Else it takes part in whatever zoom the browser gives the window around it.
      view.tell('setZoom', 1);
      views.add(view);
      void session.ended.then(() => {
        views.delete(view);
        options.partitionFolders.check(partition);
      });
      return view;
    }

    await Promise.race([stands.promise, outerPage.ended, once(awakeTimeout(OPEN_LIMIT), 'abort')]);
    const mainView = await openView({ partition: APP_PARTITION, place: { layer: 'page' } });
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

  /** Answers the new outer page's target, which is there before the launch is called done. */
  async function launch(limit: AbortSignal): Promise<string> {
    const app = { manifestId: OUTER_ORIGIN };
    const launched = browser.send('PWA.launch', app).catch(async () => {
      // Only a new profile needs this.
      const installUrlOrBundleUrl = `http://${OUTER_HOST}`;
      await browser.send('PWA.install', { ...app, installUrlOrBundleUrl });
      removeDesktopIcon();
      await browser.send('PWA.launch', app);
    });
    const found = targets.find(
      ({ url, type, targetId }) =>
        url.startsWith(OUTER_ORIGIN) && WINDOW_TYPES.includes(type) && !opened.has(targetId),
      limit,
    );
    const { targetId } = await Promise.race([found, launched.then(() => found)]);
    opened.add(targetId);
    return targetId;
  }

  return {
    /** One after the other: a new window is known only by being new. */
    open: () => inTurn(open),
    /** Any that shows a page of that partition. */
    viewIn: (partition: string) => [...views].find((view) => view.partition === partition),
  };
}

/** The window's first document is an empty one, and the outer page itself may be half read. */
function whenOuterPageStands(script: string, options: OuterPageOptions): string {
  return `if (location.protocol === 'isolated-app:') {
    const run = () => ((options) => {${script}})(${JSON.stringify(options)});
    if (document.body) run();
    else document.addEventListener('DOMContentLoaded', run);
  }`;
}

function written(values: readonly unknown[]): string {
  return values.map((value) => JSON.stringify(value)).join();
}
