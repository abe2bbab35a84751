import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { originOf, secureWindow } from '../../browser/index.ts';
import {
  DEVELOPMENT_MODE_ARGUMENT,
  environmentArguments,
  WINDOWS_TITLEBAR_ARGUMENT,
  windowBackground,
} from '../../common/brand.ts';
import type { SendPush } from '../../common/page-channel.ts';
import type { DesktopWindow } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import { showUnexpectedError } from '../errors.ts';
import type { Harness } from '../harness/harness.ts';
import { installContextMenu } from '../menus/context-menu.ts';
import { attachWindowsMenuView, type WindowsMenu } from '../menus/windows-menu.ts';
import { settingsToggled, sidebarToggled } from '../page-api.ts';
import { ownPageAddress } from '../process/installation.ts';
import type { Recovery } from '../recovery/recovery.ts';
import { createAgentPopupWindows } from './agent-popup-windows.ts';
import { saveDownload } from './downloads.ts';
import {
  hasAgentInterface,
  isAbortedNavigationError,
  loadHarnessPage,
  shouldLoadHarnessUrl,
} from './harness-page.ts';
import { applyWindowChromeTheme, createThemeSync } from './window-chrome.ts';
import { currentContent, type OwnPage } from './window-content.ts';
import { MIN_WINDOW_HEIGHT, MIN_WINDOW_WIDTH, WindowStateManager } from './window-state.ts';

/** "automatic" if the app shows the window by itself, "user" if the user has asked for it. */
export type FocusIntent = 'automatic' | 'user';

/**
 * The app's main window. `currentContent` decides what it shows. A newer draw replaces one that is
 * still loading.
 */
export interface MainWindow {
  /** Undefined while no window is open. */
  readonly current: DesktopWindow | undefined;
  /** Resolves when the window has been visible for the first time. */
  readonly shown: Promise<void>;
  readonly push: SendPush;
  /** Only on Windows, while a window is open. */
  readonly windowsMenu: WindowsMenu | undefined;

  /** Brings an open window to the front. */
  raise(intent: FocusIntent): void;
  /** Hides the window, and closes the windows that its page has opened. */
  hide(): void;

  /**
   * Shows the agent's page because the user asked for it. Loads it again after a failure. Pages
   * that come before the agent's, such as the sign-in page, stay.
   */
  openHarness(): Promise<void>;
  /** Shows the agent's page even if another page is due. Rejects if it does not load. */
  showHarnessPage(intent: FocusIntent): Promise<void>;
  /** Called for each new main window. */
  onOpened(listener: (window: DesktopWindow) => void): void;
  /** Actions for keys that the user presses together with the command key. */
  readonly shortcuts: Record<'u' | ',' | 'b', () => void>;
  /**
   * Brings the window to the front, or opens one. Call when the user asks for the app from outside
   * of its window: by a second start, a link or the tray icon.
   */
  restoreMainWindow(): Promise<void>;

  /** Call when the browser has ended. Nothing is drawn until `resume`. */
  suspend(): void;
  /** Call when the browser runs. Shows the window unless the user has closed it. */
  resume(): Promise<void>;
}

export function createMainWindow(
  core: CoreServices,
  harness: Harness,
  recovery: Recovery,
): MainWindow {
  const { platform } = core;
  const { application } = platform;
  const state = new WindowStateManager(core.userData, platform.workAreas);
  const sideWindows = createAgentPopupWindows(core, secure);
  const followTheme = createThemeSync(core);
  const firstShown = Promise.withResolvers<void>();
  const openedListeners: ((window: DesktopWindow) => void)[] = [];
  const push: SendPush = (declaration, ...values) => current?.page.push(declaration, ...values);
  const shortcuts = {
    u() {},
    ',': () => push(settingsToggled),
    b: () => push(sidebarToggled),
  };
  let current: DesktopWindow | undefined;
  let windowsMenu: WindowsMenu | undefined;
  /** True while no browser runs. */
  let suspended = true;
  /** True if the user closed the window and nothing has shown it since. */
  let closedByUser = false;
  /** What the window has loaded: "agent", or the address of one of the app's own pages. */
  let loadedContent = '';
  /** Increased by each new load of the window's page, so that an older load knows it is stale. */
  let drawGeneration = 0;

  /**
   * Returns a function that tells whether the user has closed the window since. A page that is
   * still loading must not bring it back.
   */
  function watchForClose(window: DesktopWindow, intent: FocusIntent): () => boolean {
    if (intent === 'user') closedByUser = false;
    const { visible } = window;
    return () => closedByUser || (visible && !window.visible);
  }

  /** Sets the rules for every window with pages of the agent. */
  function secure(window: DesktopWindow): void {
    window.page.onDownload((download) => void saveDownload(core, download, window).catch(() => {}));
    secureWindow(window.page, {
      isRunningHarness: (address) => isRunningHarness(harness, address),
      openExternal: (address) => void platform.openExternal(address).catch(() => {}),
      openWindow: (address) => sideWindows.open(address),
    });
  }

  function create(): DesktopWindow {
    const window = openWindow(core, state, shortcuts);
    secure(window);
    installContextMenu(core, window);
    recovery.installMainWindowRendererRecovery(window, () => void drawHarnessPage('automatic'));
    window.onClose((event) => {
      core.desktopStorageManager.flushSync();
      // On Windows, closing the window only hides it, and the agent continues. Starting the app
      // again shows it.
      if (platform.presentedSystem !== 'win32' || core.quitting()) return;
      event.preventDefault();
      closedByUser = true;
      window.hide();
    });
    window.onClosed(() => {
      if (current === window) forgetWindow();
      sideWindows.closeAll();
      closedByUser = true;
    });
    current = window;
    for (const listener of openedListeners) listener(window);
    if (platform.presentedSystem === 'win32') {
      // The menu loads after the first page, because the user waits for that page.
      const stop = window.page.onLoadFinished(() => {
        stop();
        if (current === window) windowsMenu = attachWindowsMenuView(core, window);
      });
    }
    return window;
  }

  function forgetWindow(): void {
    current = undefined;
    windowsMenu = undefined;
  }

  /**
   * Shows the window. On macOS, the app must not take the focus from another application by itself.
   */
  function raise(intent: FocusIntent): void {
    if (!current || current.destroyed) return;
    closedByUser = false;
    firstShown.resolve();
    // The window has the focus anyway if macOS has activated the app.
    if (platform.presentedSystem === 'darwin' && intent === 'automatic' && !current.focused) {
      current.showInactive();
      return;
    }
    if (current.minimized) current.restore();
    current.show();
  }

  /**
   * Stops the current load. Returns a function that tells whether a newer draw has replaced this
   * one.
   */
  function beginDraw(window: DesktopWindow): () => boolean {
    sideWindows.closeAll();
    drawGeneration += 1;
    const generation = drawGeneration;
    window.page.stop();
    return () => window.destroyed || generation !== drawGeneration;
  }

  /** Shows one of the app's own pages. */
  async function drawOwnPage(
    { name, query, isStatic = false }: OwnPage,
    intent: FocusIntent,
  ): Promise<void> {
    const window = current ?? create();
    const { page } = window;
    const closed = watchForClose(window, intent);
    const address = ownPageAddress(application, name, query);
    const isLoaded = isStatic && loadedContent === address && page.address === address;
    // `beginDraw` stops a page that is still loading, and it would stay empty.
    if (!isLoaded) loadedContent = '';
    const isStale = beginDraw(window);
    // Applied now, because the page reports its theme only after it has loaded.
    applyWindowChromeTheme(window, windowsMenu, platform.theme.dark);

    if (!isLoaded) {
      try {
        await page.load(address);
        if (!isStale()) loadedContent = address;
        if (isStatic) core.log('[desktop] splash shown');
      } catch (error) {
        // A stale load is not repeated, or it would replace the newer page.
        if (!isStale() && !isAbortedNavigationError(error)) throw error;
      }
    }
    if (!isStale() && !closed()) raise(intent);
  }

  async function showHarnessPage(intent: FocusIntent): Promise<void> {
    const { url } = harness;
    if (!url || !core.wall.allows('open the Harness window') || suspended) return;
    const window = current ?? create();
    const closed = watchForClose(window, intent);
    if (loadedContent !== 'agent' || shouldLoadHarnessUrl(window.page.address, url)) {
      loadedContent = 'agent';
      recovery.forgetPageErrors();
      try {
        const shown = await loadHarnessPage(core, harness, window.page, url, beginDraw(window));
        if (!shown) return;
      } catch (error) {
        // The window may now show an error page of the harness, which must be loaded again.
        loadedContent = '';
        throw error;
      }
      recovery.harnessPageLoaded();
      followTheme();
    }
    recovery.gpuFallback.markHarnessRendered();
    if (!closed() && harness.snapshot().url === url) raise(intent);
  }

  async function drawHarnessPage(intent: FocusIntent): Promise<void> {
    try {
      await showHarnessPage(intent);
    } catch (error) {
      if (recovery.mayOpenAgain(error)) await drawHarnessPage('automatic');
    }
  }

  async function draw(intent: FocusIntent): Promise<void> {
    if (suspended) return;
    const page = currentContent(core, harness);
    if (page === 'agent') await drawHarnessPage(intent);
    else await drawOwnPage(page, intent);
  }

  async function openHarness(): Promise<void> {
    const failed = core.windowContent.top?.slot === 'startup failure';
    if (failed && harness.url && core.wall.admitted) await drawHarnessPage('user');
    else await draw('user');
  }

  core.windowContent.onChanged((opens) => {
    // Removing a page does not show a window again that the user has closed.
    if (opens) closedByUser = false;
    if (opens || current) draw('automatic').catch((error) => showUnexpectedError(core, error));
  });

  async function restoreMainWindow(): Promise<void> {
    // `resume` opens the window when the browser runs.
    if (suspended) return;
    // The window appears with its first page. Before that, it is empty.
    if (current && current.page.address !== '') raise('user');
    if (harness.url && core.wall.admitted) {
      // A link may have led to a page of the harness that has no navigation.
      if (current && !(await hasAgentInterface(current.page))) loadedContent = '';
      await openHarness();
    } else if (!current) {
      await draw('user');
      if (harness.snapshot().phase === 'idle') await harness.restart();
    }
  }

  return Object.freeze<MainWindow>({
    get current() {
      return current;
    },
    get windowsMenu() {
      return windowsMenu;
    },
    shown: firstShown.promise,
    push,
    raise,
    hide() {
      sideWindows.closeAll();
      current?.hide();
    },
    openHarness,
    showHarnessPage,
    shortcuts,
    onOpened: (listener) => void openedListeners.push(listener),
    restoreMainWindow,
    suspend() {
      suspended = true;
      forgetWindow();
    },
    async resume() {
      suspended = false;
      if (!closedByUser) await draw('automatic');
    },
  });
}

/** Opens the main window at its last position, with the page bridge in all of its pages. */
function openWindow(
  core: CoreServices,
  windowState: WindowStateManager,
  shortcuts: Readonly<Record<string, () => void>>,
): DesktopWindow {
  const { platform } = core;
  const { application } = platform;
  const state = windowState.getState();
  const { width, height, x, y } = windowState.validateBounds(state);
  const window = platform.createWindow({
    width,
    height,
    position: x === undefined || y === undefined ? undefined : { x, y },
    minimumWidth: MIN_WINDOW_WIDTH,
    minimumHeight: MIN_WINDOW_HEIGHT,
    backgroundColor: windowBackground(platform.theme.dark),
    bridge: {
      script: readFileSync(join(application.resourcesDirectory, 'page-bridge.js'), 'utf8'),
      arguments: [
        ...environmentArguments(core.environment.name),
        ...(application.packaged ? [] : [DEVELOPMENT_MODE_ARGUMENT]),
        ...(platform.presentedSystem === 'win32' ? [WINDOWS_TITLEBAR_ARGUMENT] : []),
      ],
      initialData: () => core.desktopStorageManager.entries(),
    },
    shortcuts,
  });
  windowState.track(window);
  if (state.isMaximized) window.maximize();
  return window;
}

export function isRunningHarness(harness: Pick<Harness, 'url'>, address: string): boolean {
  const origin = originOf(harness.url);
  return origin !== undefined && originOf(address) === origin;
}
