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
import { settingsToggled, sidebarToggled } from '../channels.ts';
import type { CoreServices } from '../core-services.ts';
import { showUnexpectedError } from '../errors.ts';
import type { Harness } from '../harness/harness.ts';
import { installContextMenu } from '../menus/context-menu.ts';
import { attachWindowsMenuView, type WindowsMenu } from '../menus/windows-menu.ts';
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

/** "automatic" is the app's own doing, "user" a person who asked for the window. */
export type FocusIntent = 'automatic' | 'user';

/** The one main window. `currentContent` decides what is in it, and the latest draw owns it. */
export interface MainWindow {
  /** Absent while none is open. */
  readonly current: DesktopWindow | undefined;
  /** Settles once a person has had a window before them. */
  readonly shown: Promise<void>;
  readonly push: SendPush;
  /** On Windows alone, while a window is open. */
  readonly windowsMenu: WindowsMenu | undefined;

  /** Brings it forward. One that is not open stays so. */
  raise(intent: FocusIntent): void;
  /** With every window that its page has opened. */
  hide(): void;

  /**
   * Brings the agent's page forward for a person who wants it. One that has failed gets another chance;
   * whatever else comes before the agent stays.
   */
  openHarness(): Promise<void>;
  /** The agent's page, whatever else belongs there. Rejects when it does not load. */
  showHarnessPage(intent: FocusIntent): Promise<void>;
  /** Told of the window whenever it is a new one. */
  onOpened(listener: (window: DesktopWindow) => void): void;
  /** What the person can press in it with the command key. */
  readonly shortcuts: Record<'u' | ',' | 'b', () => void>;
  /** For a person who starts the app again, and wants to see it. */
  showAgain(): Promise<void>;
  /** Brings the window forward with the page that it has, or opens one with what belongs there. */
  restoreMainWindow(): Promise<void>;

  /** The browser under the window has ended. Nothing is drawn before `resume`. */
  suspend(): void;
  /** The browser is there: shows what belongs there now, unless the person had closed the window. */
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
  const keepTheme = createThemeSync(core);
  const broughtUp = Promise.withResolvers<void>();
  const openedListeners: ((window: DesktopWindow) => void)[] = [];
  const push: SendPush = (declaration, ...values) => current?.page.push(declaration, ...values);
  const shortcuts = {
    u() {},
    ',': () => push(settingsToggled),
    b: () => push(sidebarToggled),
  };
  let current: DesktopWindow | undefined;
  let windowsMenu: WindowsMenu | undefined;
  /** No browser is there to show a window: it has not started yet, or has ended. */
  let suspended = true;
  /** The person closed the window, and nothing has brought it up since. */
  let putAway = false;
  /** What the window has been given to show: 'agent', or one of the app's own pages, which has loaded whole. */
  let given = '';
  /** Raised by every draw: an overtaken draw finds it changed and gives up. */
  let navigationVersion = 0;

  /** A person who closes the window while a page is on its way does not want it back with the page. */
  function closedSinceNow(window: DesktopWindow, intent: FocusIntent): () => boolean {
    if (intent === 'user') putAway = false;
    const { visible } = window;
    return () => putAway || (visible && !window.visible);
  }

  /** For every window that shows the agent's pages. */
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
      // On Windows the agent goes on working; starting the app again brings the window back.
      if (platform.presentedSystem !== 'win32' || core.quitting()) return;
      event.preventDefault();
      putAway = true;
      window.hide();
    });
    window.onClosed(() => {
      if (current === window) forgetWindow();
      sideWindows.closeAll();
      putAway = true;
    });
    current = window;
    for (const listener of openedListeners) listener(window);
    if (platform.presentedSystem === 'win32') {
      // What a person waits for comes first.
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

  /** A start-up, or a harness that became ready, never takes the keyboard from another application. */
  function raise(intent: FocusIntent): void {
    if (!current || current.destroyed) return;
    putAway = false;
    broughtUp.resolve();
    // It has the keyboard all the same when macOS has made the app the active one.
    if (platform.presentedSystem === 'darwin' && intent === 'automatic' && !current.focused) {
      current.showInactive();
      return;
    }
    if (current.minimized) current.restore();
    current.show();
  }

  /** Stops what the window was loading. The answer tells whether a newer draw has taken it since. */
  function beginDraw(window: DesktopWindow): () => boolean {
    sideWindows.closeAll();
    navigationVersion += 1;
    const version = navigationVersion;
    window.page.stop();
    return () => window.destroyed || version !== navigationVersion;
  }

  /** How every page of the app's own is drawn. */
  async function drawOwnPage(
    { name, query, isStatic = false }: OwnPage,
    intent: FocusIntent,
  ): Promise<void> {
    const window = current ?? create();
    const { page } = window;
    const closed = closedSinceNow(window, intent);
    const address = ownPageAddress(application, name, query);
    const stands = isStatic && given === address && page.address === address;
    // One that is still loading is stopped now, and would stay empty.
    if (!stands) given = '';
    const overtaken = beginDraw(window);
    // Before the page is there to say so itself.
    applyWindowChromeTheme(window, windowsMenu, platform.theme.dark);

    if (!stands) {
      try {
        await page.load(address);
        if (!overtaken()) given = address;
        if (isStatic) core.log('[desktop] splash shown');
      } catch (error) {
        // An overtaken load is never repeated, or it would take the window back.
        if (!overtaken() && !isAbortedNavigationError(error)) throw error;
      }
    }
    if (!overtaken() && !closed()) raise(intent);
  }

  async function showHarnessPage(intent: FocusIntent): Promise<void> {
    const { url } = harness;
    if (!url || !core.wall.allows('open the Harness window') || suspended) return;
    const window = current ?? create();
    const closed = closedSinceNow(window, intent);
    if (given !== 'agent' || shouldLoadHarnessUrl(window.page.address, url)) {
      given = 'agent';
      recovery.forgetPageErrors();
      const shown = await loadHarnessPage(core, harness, window.page, url, beginDraw(window));
      if (!shown) return;
      recovery.harnessPageLoaded();
      keepTheme();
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
    const failed = core.windowContent.top?.place === 'startup failure';
    if (failed && harness.url && core.wall.admitted) await drawHarnessPage('user');
    else await draw('user');
  }

  core.windowContent.onChanged((opens) => {
    // A page that is taken away brings no window back that the person has closed.
    if (opens) putAway = false;
    if (opens || current) draw('automatic').catch((error) => showUnexpectedError(core, error));
  });

  async function restoreMainWindow(): Promise<void> {
    // It comes up with the browser.
    if (suspended) return;
    if (current) {
      // The first page brings it up; without one there is nothing to see.
      if (current.page.address !== '') raise('user');
      return;
    }
    await draw('user');
    if (harness.snapshot().phase === 'idle') await harness.restart();
  }

  return Object.freeze<MainWindow>({
    get current() {
      return current;
    },
    get windowsMenu() {
      return windowsMenu;
    },
    shown: broughtUp.promise,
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
    async showAgain() {
      if (harness.url && core.wall.admitted) {
        // A link can have led to a place of the harness's where there is no way on.
        if (current && !(await hasAgentInterface(current.page))) given = '';
        await openHarness();
        // Otherwise the page stands before them already.
      } else if (!current?.visible || current.minimized) await restoreMainWindow();
    },
    restoreMainWindow,
    suspend() {
      suspended = true;
      forgetWindow();
    },
    async resume() {
      suspended = false;
      if (!putAway) await draw('automatic');
    },
  });
}

/** With the page bridge in all of its pages, and where the person left the last one. */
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
