import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { windowBackground } from '../../common/brand.ts';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { awakeTimeout } from '../../common/wait.ts';
import type { NotificationDisplay } from '../desktop/notifications.ts';
import { createMenus } from '../menu/menus.ts';
import type {
  Application,
  Bounds,
  DesktopWindow,
  GraphicsLevel,
  LostProcess,
  MessageOptions,
  NotificationText,
  PageRequestHandler,
  PageRequests,
  Platform,
  SystemName,
  Theme,
  WindowColors,
  WindowOptions,
} from '../platform.ts';
import { type BrowserProcess, startBrowserProcess } from './browser-process.ts';
import { type BrowserRun, beginRun } from './browser-run.ts';
import type { BrowserWindow } from './browser-window.ts';
import { evaluateInPage } from './evaluate.ts';
import { createHiddenPage } from './hidden-page.ts';
import { showNotification } from './notifications.ts';
import { type OuterServer, startOuterServer } from './outer-server.ts';
import { createPartitionFolders } from './partition-folders.ts';
import { createPartition } from './partitions.ts';
import { showMessage } from './show-message.ts';
import { createTheme } from './theme.ts';
import { createWindow, type OwnedWindow } from './window.ts';
import { openWindowlessPage, type WindowlessPage } from './windowless-page.ts';

export interface BrowserHostOptions {
  readonly executable: string;
  readonly profileDirectory: string;
  readonly headless: boolean;
  readonly extraArguments: readonly string[];
  readonly presentedSystem: SystemName;
  /** Of the window and of the application's entry in the system. */
  readonly name: string;
  /** Such as "zh-CN". Absent: the system's. */
  readonly language?: string | undefined;
  /** Asked at each start. */
  readonly graphicsLevel: () => GraphicsLevel;
  /** A PNG picture of 256 pixels or more. */
  readonly iconPath: string;
  /** Of what guests leave: a folder for each of their lasting partitions, by its name. */
  readonly partitionsDirectory: string;
  /** The files that "file:" addresses may name. */
  readonly ownPagesDirectory: string;
  /** For a person who has had enough. */
  readonly quit: () => void;
  readonly log: Log;
}

/** Everything of the platform that stands on the browser. */
export interface BrowserHost {
  /** Brings the browser up; again after its loss. Work areas and theme are known then. */
  start(): Promise<void>;
  /** Ends the browser and every window with it, without asking anybody. */
  stop(): Promise<void>;
  /** The browser ended by itself, and every window with it, without their "closed". */
  onLost(listener: () => void): Unsubscribe;
  readonly onProcessLost: Application['onProcessLost'];
  readonly graphicsStatus: Application['graphicsStatus'];

  createWindow(options: WindowOptions): DesktopWindow;
  readonly openHiddenPage: Platform['openHiddenPage'];
  /** The windows that are not closed yet. */
  windows(): readonly DesktopWindow[];
  /** The last window was closed, by a person or by the app; not on a loss or a stop. */
  onAllWindowsClosed(listener: () => void): Unsubscribe;

  workAreas(): readonly Bounds[];
  /** Usable before `start`, like `pageRequests`. */
  readonly theme: Theme;
  readonly pageRequests: PageRequests;
  readonly clipboard: Platform['clipboard'];
  readonly showNotification: NotificationDisplay['show'];
  readonly setBadgeCount: Platform['setBadgeCount'];
  readonly partition: Platform['partition'];
  readonly setApplicationMenu: Platform['setApplicationMenu'];
  /** Answers the chosen button's index. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
}

const START_LIMIT = 90_000;
const STATUS_LIMIT = 1000;

/** The look of the app's own pages, so that nothing flashes before the first of them. */
function ownLook(dark: boolean): WindowColors {
  return { dark, background: windowBackground(dark) };
}

export function createBrowserHost(options: BrowserHostOptions): BrowserHost {
  const { log } = options;
  const onListenerError = (error: unknown) =>
    log(`[platform] a listener failed: ${describeError(error)}`);
  const { theme, setSystemDark } = createTheme(onListenerError);
  const lost = createSignal<[]>(onListenerError);
  const processLost = createSignal<[LostProcess]>(onListenerError);
  const allClosed = createSignal<[]>(onListenerError);
  const handlers = new Map<string, PageRequestHandler>();
  const windows = new Set<OwnedWindow>();
  const titleBar = options.presentedSystem === 'linux';
  const menuButton = options.presentedSystem !== 'win32';
  const menus = createMenus({ ...options, system: options.presentedSystem });
  const script = (name: string) =>
    readFileSync(join(options.ownPagesDirectory, 'platform', `${name}.js`), 'utf8');
  const scripts = { privateWorld: script('private-world'), pageWorld: script('page-world') };
  const outerScript = script('outer');
  const partitionFolders = createPartitionFolders(options);

  let server: OuterServer | undefined;
  let starting: { readonly cancel: () => void; readonly over: Promise<void> } | undefined;
  let run: BrowserRun | undefined;
  let workAreas: readonly Bounds[] = [];

  function start(): Promise<void> {
    const cancelling = new AbortController();
    const cancel = () => cancelling.abort(new Error('The browser did not start.'));
    const limit = awakeTimeout(START_LIMIT);
    limit.addEventListener('abort', cancel);
    const started = startBrowser(cancelling.signal).finally(() => {
      limit.removeEventListener('abort', cancel);
      starting = undefined;
    });
    // Whatever of it is already there must not outlive the attempt.
    starting = { cancel, over: started.catch(cancel) };
    return started;
  }

  async function startBrowser(cancel: AbortSignal): Promise<void> {
    server ??= await startOuterServer({ ...options, initialColors: () => ownLook(theme.dark) });
    run = await startBrowserProcess({ ...options, outerPort: server.port, cancel }, begin);
  }

  async function begin(process: BrowserProcess): Promise<BrowserRun> {
    // The windows' ends must not count as closed by the person.
    const lose = () => {
      const current = run?.process === process;
      if (current) endRun();
      void process.stop().then(() => {
        if (current) lost.emit();
      });
    };
    process.ended.addEventListener('abort', lose);
    process.onGraphicsLost((loss) => processLost.emit({ type: 'graphics', ...loss }));
    return beginRun(process, {
      outerScript,
      outerOptions: { name: options.name, titleBar, menuButton },
      partitionFolders,
      downloadsFolder: join(options.profileDirectory, 'downloads'),
      onBroken: lose,
      onEvent(event) {
        if (event.type === 'system-theme') setSystemDark(event.dark);
        else if (event.type === 'work-areas') workAreas = event.areas;
      },
      isAppOrigin: (origin) =>
        [...windows].some(({ window }) => URL.parse(window.page.address)?.origin === origin),
    });
  }

  function endRun(): void {
    run = undefined;
    const ended = [...windows];
    windows.clear();
    for (const window of ended) window.end();
  }

  /** While a page is there, the server is. */
  const files = {
    port: () => server?.port ?? 0,
    createTemporaryUrl(...values: Parameters<OuterServer['createTemporaryUrl']>) {
      if (server) return server.createTemporaryUrl(...values);
      throw new Error('The browser is not running.');
    },
  };

  function requireRun(): BrowserRun {
    if (run) return run;
    throw new Error('The browser is not running.');
  }

  /** A hidden one when there is no other. */
  function anyWindow(): Promise<BrowserWindow> {
    const [owned] = windows;
    return owned?.opening ?? requireRun().spareWindow();
  }

  /** The browser has no page without a window before it has a window. */
  async function openUnseen(url: string): Promise<WindowlessPage> {
    await anyWindow();
    return openWindowlessPage(requireRun().process.connection, url);
  }

  const partition = (name: string) =>
    createPartition(async (work) => {
      const present = requireRun().viewIn(name);
      if (present) return work(present.session);
      const { openView } = await anyWindow();
      const view = await openView({ partition: name, place: { layer: 'behind' } });
      return work(view.session).finally(() => view.close());
    });

  return Object.freeze({
    start,
    async stop() {
      starting?.cancel();
      await starting?.over;
      const process = run?.process;
      endRun();
      server?.close();
      server = undefined;
      await process?.stop();
    },
    onLost: lost.subscribe,
    onProcessLost: processLost.subscribe,
    async graphicsStatus() {
      const { browser } = requireRun().process.connection;
      const limit = sleep(STATUS_LIMIT, undefined, { ref: false });
      const answer = await Promise.race([browser.send('SystemInfo.getInfo'), limit]);
      if (!answer) throw new Error('The browser does not answer.');
      return answer.gpu.featureStatus ?? {};
    },

    createWindow(windowOptions: WindowOptions): DesktopWindow {
      const { process, takeWindow, downloads } = requireRun();
      const owned = createWindow({
        opening: takeWindow(),
        connection: process.connection,
        onNetworkLost: process.onNetworkLost,
        theme,
        language: options.language,
        options: windowOptions,
        scripts,
        movedByPage: !titleBar,
        system: options.presentedSystem,
        menus,
        menuButton,
        runScript: (expression) => requireRun().runScript(expression),
        ownPagesDirectory: options.ownPagesDirectory,
        handlerOf: (channel) => handlers.get(channel),
        files,
        downloads,
        onProcessLost: processLost.emit,
        onClosed() {
          windows.delete(owned);
          if (windows.size === 0) allClosed.emit();
        },
        log,
      });
      windows.add(owned);
      return owned.window;
    },
    openHiddenPage: (appScript: string) =>
      createHiddenPage({
        opening: openUnseen('about:blank'),
        script: `((runAppScript) => {${script('hidden-page')}})((host) => {${appScript}\n})`,
        log,
      }),
    windows: () => [...windows].map(({ window }) => window),
    onAllWindowsClosed: allClosed.subscribe,

    setApplicationMenu: menus.setApplicationMenu,
    workAreas: () => workAreas,
    theme,
    pageRequests: Object.freeze({
      handle: (channel: string, handler: PageRequestHandler) => void handlers.set(channel, handler),
    }),
    clipboard: Object.freeze({
      async writeText(text: string) {
        await requireRun().runScript(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
      },
    }),
    async showNotification(text: NotificationText) {
      // The browser has no page without a window before it has a window.
      await anyWindow();
      return showNotification(text, requireRun().runScript);
    },
    async setBadgeCount(count: number) {
      const { outerPage } = await anyWindow();
      await evaluateInPage(outerPage, `navigator.setAppBadge(${count})`);
    },
    partition,
    showMessage: (message: MessageOptions, owner?: DesktopWindow) =>
      showMessage(message, { owner, windows, run: requireRun, look: ownLook(theme.dark) }),
  });
}
