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
import { browserFailed, StartProblem } from '../start-problem.ts';
import type { BrowserWindow } from './browser-window.ts';
import { evaluateInPage } from './evaluate.ts';
import { createHiddenPage } from './hidden-page.ts';
import { createLanguage } from './language.ts';
import { showNotification } from './notifications.ts';
import { OUTER_ORIGIN, type OuterServer, startOuterServer } from './outer-server.ts';
import { createPartition } from './partitions.ts';
import { showMessage } from './show-message.ts';
import type { BrowserProcess } from './start/browser-process.ts';
import { type BrowserRun, createBrowserRun } from './start/browser-run.ts';
import { browserSystems } from './start/browser-systems.ts';
import { createPartitionFolders } from './start/partition-folders.ts';
import type { BrowserKeychain } from './start/password-store.ts';
import { startBrowser } from './start/start-browser.ts';
import { createTheme } from './theme.ts';
import { createWindow, type OwnedWindow } from './window.ts';
import { openWindowlessPage, type WindowlessPage } from './windowless-page.ts';

export interface BrowserHostOptions {
  /** Origin of the page for which the app opens its windows. */
  readonly pageOrigin?: string | undefined;
  /** Installed browsers, with the preferred one first. */
  readonly executables: readonly string[];
  readonly profileDirectory: string;
  readonly keychain: BrowserKeychain;
  readonly headless: boolean;
  readonly extraArguments: readonly string[];
  readonly realSystem: SystemName;
  /** System whose interface is shown. */
  readonly presentedSystem: SystemName;
  /** Name of the app, for the title bar and the system. */
  readonly name: string;
  /** Language tag, such as "zh-CN". By default, the system's language. */
  readonly language?: string | undefined;
  /** Called at each start of the browser. */
  readonly graphicsLevel: () => GraphicsLevel;
  /** Path of a PNG image with at least 256 pixels. */
  readonly iconPath: string;
  /** Folder for the data of guests, with one subfolder for each persistent partition. */
  readonly partitionsDirectory: string;
  /** Folder of the app's own pages, the only files that pages can load. */
  readonly ownPagesDirectory: string;
  /** Called when the user chooses "Quit" in a menu of the app, or on macOS of the browser. */
  readonly quit: () => void;
  /**
   * Called with the address of a web page or file that somebody else has opened in the app's
   * browser, or with "" for an empty window. That window is closed. The program is the browser that
   * runs the app.
   */
  readonly openElsewhere: (address: string, program: string) => void;
  readonly log: Log;
}

/** All parts of the platform that need the browser. */
export interface BrowserHost {
  /** Starts the browser, also after it was lost. Resolves when work areas and theme are known. */
  start(): Promise<void>;
  /** Ends the browser and closes all windows. Pages and listeners cannot prevent this. */
  stop(): Promise<void>;
  /**
   * Calls the listener when the browser has ended by itself. Its windows are gone without an
   * `onClosed`.
   */
  onLost(listener: () => void): Unsubscribe;
  /** Calls the listener when the user opens the icon that the browser has made for the app. */
  onReopened(listener: () => void): Unsubscribe;
  readonly onProcessLost: Application['onProcessLost'];
  readonly graphicsStatus: Application['graphicsStatus'];

  createWindow(options: WindowOptions): DesktopWindow;
  readonly openHiddenPage: Platform['openHiddenPage'];
  /** Returns the open windows. */
  windows(): readonly DesktopWindow[];
  /** Calls the listener when the last window was closed, but not when the browser has ended. */
  onAllWindowsClosed(listener: () => void): Unsubscribe;

  workAreas(): readonly Bounds[];
  /** Can be used before `start`, like `pageRequests`. */
  readonly theme: Theme;
  /**
   * Changes the language of the window, its dialogs, and the dates in its pages. The browser's own
   * texts, and the language that it requests, only change at its next start.
   */
  setLanguage(tag: string): void;
  readonly pageRequests: PageRequests;
  readonly clipboard: Platform['clipboard'];
  readonly showNotification: NotificationDisplay['show'];
  readonly setBadgeCount: Platform['setBadgeCount'];
  readonly partition: Platform['partition'];
  readonly setApplicationMenu: Platform['setApplicationMenu'];
  /** Returns the index of the chosen button. */
  showMessage(options: MessageOptions, owner?: DesktopWindow): Promise<number>;
}

const START_TIMEOUT_MS = 90_000;
const STATUS_TIMEOUT_MS = 1000;

/**
 * Returns the colors of the app's own pages, so that a window does not flash before it shows one.
 */
function ownColors(dark: boolean): WindowColors {
  return { dark, background: windowBackground(dark) };
}

export function createBrowserHost(options: BrowserHostOptions): BrowserHost {
  const { log } = options;
  const system = browserSystems[options.realSystem];
  const onListenerError = (error: unknown) =>
    log(`[platform] a listener failed: ${describeError(error)}`);
  const { theme, setSystemDark } = createTheme(onListenerError);
  const { language, setLanguage } = createLanguage(options.language, onListenerError);
  const lost = createSignal<[]>(onListenerError);
  const reopened = createSignal<[]>(onListenerError);
  const processLost = createSignal<[LostProcess]>(onListenerError);
  const allClosed = createSignal<[]>(onListenerError);
  const handlers = new Map<string, PageRequestHandler>();
  const windows = new Set<OwnedWindow>();
  const titleBar = options.presentedSystem === 'linux';
  const menuButton = options.presentedSystem !== 'win32';
  // A visible window on another system has buttons of its own above the page.
  const windowButtons =
    options.presentedSystem === 'win32' && (options.realSystem === 'win32' || options.headless);
  const menus = createMenus({ ...options, system: options.presentedSystem });
  const script = (name: string) =>
    readFileSync(join(options.ownPagesDirectory, 'platform', `${name}.js`), 'utf8');
  const scripts = { privateWorld: script('private-world'), pageWorld: script('page-world') };
  const outerScript = script('outer');
  const partitionFolders = createPartitionFolders(options);

  let server: OuterServer | undefined;
  let starting: { readonly cancel: () => void; readonly settled: Promise<void> } | undefined;
  let run: BrowserRun | undefined;
  let workAreas: readonly Bounds[] = [];

  function start(): Promise<void> {
    const cancelling = new AbortController();
    const cancel = () => cancelling.abort(new StartProblem(browserFailed));
    const limit = awakeTimeout(START_TIMEOUT_MS);
    limit.addEventListener('abort', cancel);
    const started = startRun(cancelling.signal).finally(() => {
      limit.removeEventListener('abort', cancel);
      starting = undefined;
    });
    // If a step fails, this ends the parts that have already started.
    starting = { cancel, settled: started.catch(cancel) };
    return started;
  }

  async function startRun(cancel: AbortSignal): Promise<void> {
    server ??= await startOuterServer({ ...options, initialColors: () => ownColors(theme.dark) });
    run = await startBrowser(
      { ...options, system, language: language.tag, outerPort: server.port, cancel },
      begin,
    );
  }

  async function begin(process: BrowserProcess): Promise<BrowserRun> {
    // Ends the run first, so that the windows do not count as closed by the user.
    const lose = () => {
      const current = run?.process === process;
      if (current) endRun();
      void process.stop().then(() => {
        if (!current) return;
        if (process.wasQuit()) options.quit();
        else lost.emit();
      });
    };
    process.ended.addEventListener('abort', lose);
    process.onGraphicsLost((loss) => processLost.emit({ type: 'graphics', ...loss }));
    return createBrowserRun(process, {
      system,
      language,
      pageOrigin: options.pageOrigin,
      outerScript,
      outerOptions: { name: options.name, titleBar, menuButton, windowButtons },
      partitionFolders,
      downloadsFolder: join(options.profileDirectory, 'downloads'),
      onBroken: lose,
      onEvent(event) {
        if (event.type === 'system-theme') setSystemDark(event.dark);
        else if (event.type === 'work-areas') workAreas = event.areas;
      },
      onForeignWindow(address) {
        if (address.startsWith(OUTER_ORIGIN)) reopened.emit();
        else
          options.openElsewhere(/^(https?|file):/.test(address) ? address : '', process.executable);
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

  /** Pages only use these while the server runs. */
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

  /** Returns the running browser, after waiting for one that is starting. */
  async function untilRun(): Promise<BrowserRun> {
    await starting?.settled;
    return requireRun();
  }

  /** Returns an open window, or a hidden one if there is none. */
  async function anyWindow(): Promise<BrowserWindow> {
    const { spareWindow } = await untilRun();
    const [owned] = windows;
    return owned?.opening ?? spareWindow();
  }

  async function openPageWithoutWindow(url: string): Promise<WindowlessPage> {
    // The browser can only open such a page while it has a window.
    await anyWindow();
    return openWindowlessPage(requireRun().process.connection, url);
  }

  const partition = (name: string) =>
    createPartition(async (work) => {
      const present = (await untilRun()).viewIn(name);
      if (present) return work(present.session);
      const { openView } = await anyWindow();
      const view = await openView({ partition: name, position: { layer: 'behind' } });
      return work(view.session).finally(() => view.close());
    });

  return Object.freeze({
    start,
    async stop() {
      starting?.cancel();
      await starting?.settled;
      const process = run?.process;
      endRun();
      server?.close();
      server = undefined;
      await process?.stop();
    },
    onLost: lost.subscribe,
    onReopened: reopened.subscribe,
    onProcessLost: processLost.subscribe,
    async graphicsStatus() {
      const { browser } = requireRun().process.connection;
      const limit = sleep(STATUS_TIMEOUT_MS, undefined, { ref: false });
      const info = await Promise.race([browser.send('SystemInfo.getInfo'), limit]);
      if (!info) throw new Error('The browser does not respond.');
      return info.gpu.featureStatus ?? {};
    },

    createWindow(windowOptions: WindowOptions): DesktopWindow {
      const { process, takeWindow, downloads } = requireRun();
      const owned = createWindow({
        opening: takeWindow(),
        connection: process.connection,
        onNetworkLost: process.onNetworkLost,
        theme,
        language,
        options: windowOptions,
        scripts,
        movedByPage: !titleBar,
        system: options.presentedSystem,
        menus,
        menuButton,
        runScript: (expression) => requireRun().runScript(expression),
        ownPagesDirectory: options.ownPagesDirectory,
        pageOrigin: options.pageOrigin,
        handlerOf: (channel) => handlers.get(channel),
        files,
        downloads,
        onProcessLost: processLost.emit,
        canQuitBrowser: system.canQuitBrowser,
        quit: options.quit,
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
        opening: openPageWithoutWindow('about:blank'),
        script: `((runAppScript) => {${script('hidden-page')}})((host) => {${appScript}\n})`,
        log,
      }),
    windows: () => [...windows].map(({ window }) => window),
    onAllWindowsClosed: allClosed.subscribe,

    setApplicationMenu: menus.setApplicationMenu,
    workAreas: () => workAreas,
    theme,
    setLanguage,
    pageRequests: Object.freeze({
      handle: (channel: string, handler: PageRequestHandler) => void handlers.set(channel, handler),
    }),
    clipboard: Object.freeze({
      async writeText(text: string) {
        const { runScript } = await untilRun();
        await runScript(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
      },
    }),
    async showNotification(text: NotificationText) {
      // The script runs in a page without a window, which the browser can only open while it has a
      // window.
      await anyWindow();
      return showNotification(text, requireRun().runScript);
    },
    async setBadgeCount(count: number) {
      const { outerPage } = await anyWindow();
      await evaluateInPage(outerPage, `navigator.setAppBadge(${count})`);
    },
    partition,
    showMessage: (message: MessageOptions, owner?: DesktopWindow) =>
      showMessage(message, { owner, windows, run: requireRun, colors: ownColors(theme.dark) }),
  });
}
