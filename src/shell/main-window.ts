import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LoginViewModel } from '../account/sign-in-page.ts';
import { originOf, secureWindow } from '../browser/index.ts';
import {
  DEVELOPMENT_MODE_ARGUMENT,
  environmentArguments,
  WINDOWS_TITLEBAR_ARGUMENT,
  windowGround,
} from '../common/brand.ts';
import { describeError } from '../common/errors.ts';
import { BOOT_ELEMENT, SIDEBAR_ROOT } from '../common/harness-marks.ts';
import type { SendPush } from '../common/page-channel.ts';
import {
  APP_PARTITION,
  type DesktopWindow,
  NavigationError,
  type Page,
  type Partition,
} from '../platform/index.ts';
import { settingsToggled, sidebarToggled, type WebImportViewModel } from './channels.ts';
import type { AppContext } from './context.ts';
import { saveDownload } from './downloads.ts';
import { showUnexpectedError } from './errors.ts';
import {
  clearStaleHarnessAuthCookies,
  clearStaleLoopbackHttpCache,
  desktopHarnessUrl,
  loadWithinLimit,
  shouldLoadHarnessUrl,
} from './harness-page.ts';
import { iconName, ownPageAddress } from './installation.ts';
import { installContextMenu } from './menus/context-menu.ts';
import { harnessLocale, harnessThemePreference } from './preferences.ts';
import { createSideWindows } from './side-windows.ts';
import { classifyRuntimeFailure, type StartupFailureViewModel } from './startup-failure.ts';
import { applyOwnLook, createThemeKeeper, followTheme, syncNativeTheme } from './window-chrome.ts';
import { MIN_WINDOW_HEIGHT, MIN_WINDOW_WIDTH, WindowStateManager } from './window-state.ts';
import { attachWindowsMenuView, type WindowsMenu } from './windows-menu.ts';

/** "automatic" is the app's own doing, "user" a person who asked for the window. */
export type FocusIntent = 'automatic' | 'user';

/** What the person waits for: the agent, or the end of their session. */
export type SplashProgress = 'starting' | 'leaving';

/** The one main window, and what it shows. The latest draw owns it. */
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

  showSplash(progress?: SplashProgress): Promise<void>;
  drawLoginPage(model: LoginViewModel): Promise<void>;
  drawWebImportPage(model: WebImportViewModel): Promise<void>;
  drawStartupFailurePage(model: StartupFailureViewModel): Promise<void>;
  /** Shows the running harness's page, unless nobody is signed in. Rejects when it does not load. */
  showHarnessPage(intent: FocusIntent): Promise<void>;
  /** The same, but a page that does not load is tried again, and gives way to the failure page. */
  openHarness(intent: FocusIntent): Promise<void>;
  /** Shows what belongs there now. */
  showCurrent(intent: FocusIntent): Promise<void>;
  /** For a person who starts the app again, and wants to see it. */
  showAgain(): Promise<void>;
  /** Brings the window forward with the page that it has, or opens one with what belongs there. */
  restoreMainWindow(): Promise<void>;

  /** The browser under the window has ended. Nothing is drawn before `resume`. */
  suspend(): void;
  /** The browser is there: shows what belongs there now, unless the person had closed the window. */
  resume(): Promise<void>;
}

export function createMainWindow(app: AppContext): MainWindow {
  const { platform } = app;
  const { application } = platform;
  const state = new WindowStateManager(application.path('userData'), platform.workAreas);
  const sideWindows = createSideWindows(app, secure);
  const keepTheme = createThemeKeeper(app);
  const broughtUp = Promise.withResolvers<void>();
  let current: DesktopWindow | undefined;
  let windowsMenu: WindowsMenu | undefined;
  /** No browser is there to show a window: it has not started yet, or has ended. */
  let suspended = true;
  /** The person closed the window, and nothing has brought it up since. */
  let putAway = false;
  /** A link has led the page to a place of the harness's where there is no way on. */
  let astray = false;
  /** Raised by every draw: an overtaken draw finds it changed and gives up. */
  let navigationVersion = 0;

  /** For every window that shows the agent's pages. */
  function secure(window: DesktopWindow): void {
    window.page.onDownload((download) => void saveDownload(app, download, window).catch(() => {}));
    secureWindow(window.page, {
      isRunningHarness: (address) => isRunningHarness(app, address),
      openExternal: (address) => void platform.openExternal(address).catch(() => {}),
      openWindow: (address) => sideWindows.open(address),
    });
  }

  function create(): DesktopWindow {
    const window = openWindow(app, state);
    secure(window);
    installContextMenu(app, window);
    followTheme(app, window);
    app.recovery.installMainWindowRendererRecovery(window);
    window.onClose((event) => {
      app.desktopStorageManager.flushSync();
      // On Windows the agent goes on working; starting the app again brings the window back.
      if (platform.presentedSystem !== 'win32' || app.quitting) return;
      event.preventDefault();
      putAway = true;
      window.hide();
    });
    window.onClosed(() => {
      if (current === window) forgetWindow();
      sideWindows.closeAll();
      putAway = true;
      // On macOS the app stays, and the next start of it shows the failure again.
      if (platform.presentedSystem !== 'darwin') app.startupFailurePage.dismiss();
      app.webImport.resolveWebImportAction('skip');
      app.account.signInGate.resolveLoginAction({ type: 'closed' });
    });
    window.onFocus(app.account.revalidate);
    current = window;
    if (platform.presentedSystem === 'win32') {
      // What a person waits for comes first.
      const stop = window.page.onLoadFinished(() => {
        stop();
        if (current === window) windowsMenu = attachWindowsMenuView(app, window);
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
    const behindAnother = current.visible && !current.focused;
    if (platform.presentedSystem === 'darwin' && intent === 'automatic' && behindAnother) {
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
  async function drawOwnPage({ name, query, unchanging = false }: OwnPage): Promise<void> {
    if (suspended) return;
    const window = current ?? create();
    const { page } = window;
    const closed = closedSinceNow(window);
    const overtaken = beginDraw(window);
    const address = ownPageAddress(application, name, query);
    applyOwnLook(app, window);

    if (!unchanging || page.address !== address) {
      try {
        await page.load(address);
      } catch (error) {
        // An overtaken load is never repeated, or it would take the window back.
        if (!overtaken() && !isAbortedNavigationError(error)) throw error;
      }
    }
    if (!overtaken() && !closed()) raise('automatic');
  }

  async function showHarnessPage(intent: FocusIntent): Promise<void> {
    const { url } = app.harness;
    if (!url || !app.account.wall.allows('open the Harness window') || suspended) return;
    const window = current ?? create();
    const closed = closedSinceNow(window);
    if (astray || shouldLoadHarnessUrl(window.page.address, url)) {
      astray = false;
      app.recovery.forgetPageErrors();
      const shown = await loadHarnessPage(app, window.page, url, beginDraw(window));
      if (!shown) return;
      app.startupFailurePage.dismiss();
      keepTheme();
      void syncNativeTheme(app, window);
    }
    app.recovery.gpuFallback.markHarnessRendered();
    if (!closed() && app.harness.snapshot().url === url) raise(intent);
  }

  async function openHarness(intent: FocusIntent): Promise<void> {
    try {
      await showHarnessPage(intent);
    } catch (error) {
      app.recovery.recoverFromFailedLoad(error);
    }
  }

  /** In the harness's theme, which belongs to the person who is about to go there. */
  function drawModel(
    name: 'login' | 'web-import',
    model: LoginViewModel | WebImportViewModel,
  ): Promise<void> {
    const theme = harnessThemePreference(app);
    const query = { state: JSON.stringify(model), icon: iconName(platform), theme };
    return drawOwnPage({ name, query });
  }

  const systemTheme = () => (platform.theme.dark ? 'dark' : 'light');

  function showSplash(progress: SplashProgress = 'starting'): Promise<void> {
    const query = { theme: systemTheme(), locale: harnessLocale(app), progress };
    return drawOwnPage({ name: 'splash', query, unchanging: true });
  }

  async function showCurrent(intent: FocusIntent): Promise<void> {
    const { startupFailurePage, account, harness } = app;
    const snapshot = harness.snapshot();
    if (app.webImport.waiting) await app.webImport.redraw();
    else if (startupFailurePage.visible) await startupFailurePage.redraw();
    else if (account.signInGate.waiting) await account.signInGate.redrawSignInGate();
    else if (snapshot.phase === 'ready') await openHarness(intent);
    else if (snapshot.phase !== 'failed') await showSplash();
    else await startupFailurePage.show(classifyRuntimeFailure(snapshot));
  }

  async function restoreMainWindow(): Promise<void> {
    // It comes up with the browser.
    if (suspended) return;
    if (current) {
      // The first page brings it up; without one there is nothing to see.
      if (current.page.address !== '') raise('user');
      return;
    }
    await showCurrent('user');
    if (app.harness.snapshot().phase === 'idle') await app.harness.restart();
  }

  return Object.freeze<MainWindow>({
    get current() {
      return current;
    },
    get windowsMenu() {
      return windowsMenu;
    },
    shown: broughtUp.promise,
    push: (declaration, ...values) => current?.page.push(declaration, ...values),
    raise,
    hide() {
      sideWindows.closeAll();
      current?.hide();
    },
    showSplash,
    drawLoginPage: (model) => drawModel('login', model),
    drawWebImportPage: (model) => drawModel('web-import', model),
    drawStartupFailurePage({ locale }) {
      const query = { theme: systemTheme(), locale, icon: iconName(platform), view: 'failure' };
      return drawOwnPage({ name: 'splash', query });
    },
    showHarnessPage,
    openHarness,
    showCurrent,
    async showAgain() {
      if (app.harness.url && app.account.wall.admitted) {
        astray = current !== undefined && !(await showsInterface(current.page));
        await openHarness('user');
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
      if (!putAway) await showCurrent('automatic');
    },
  });
}

interface OwnPage {
  readonly name: 'splash' | 'login' | 'web-import';
  readonly query: Readonly<Record<string, string>>;
  /** The same address always shows the same, so a window that has it is left as it is. */
  readonly unchanging?: boolean;
}

/** With the page bridge in all of its pages, and where the person left the last one. */
function openWindow(app: AppContext, windowState: WindowStateManager): DesktopWindow {
  const { platform } = app;
  const { application } = platform;
  const state = windowState.getState();
  const { width, height, x, y } = windowState.validateBounds(state);
  const window = platform.createWindow({
    width,
    height,
    position: x === undefined || y === undefined ? undefined : { x, y },
    minimumWidth: MIN_WINDOW_WIDTH,
    minimumHeight: MIN_WINDOW_HEIGHT,
    backgroundColor: windowGround(platform.theme.dark),
    bridge: {
      script: readFileSync(join(application.resourcesDirectory, 'page-bridge.js'), 'utf8'),
      arguments: [
        ...environmentArguments(app.environment.name),
        ...(application.packaged ? [] : [DEVELOPMENT_MODE_ARGUMENT]),
        ...(platform.presentedSystem === 'win32' ? [WINDOWS_TITLEBAR_ARGUMENT] : []),
      ],
      initialData: () => app.desktopStorageManager.entries(),
    },
    shortcuts: {
      u: () =>
        void app.updates
          .checkForUpdatesFromMenu()
          .catch((error) => showUnexpectedError(app, error)),
      ',': () => app.window.push(settingsToggled),
      b: () => app.window.push(sidebarToggled),
    },
  });
  windowState.track(window);
  if (state.isMaximized) window.maximize();
  return window;
}

export function isRunningHarness(app: AppContext, address: string): boolean {
  const origin = originOf(app.harness.url);
  return origin !== undefined && originOf(address) === origin;
}

/** A person who closes the window while a page is on its way does not want it back with the page. */
function closedSinceNow(window: DesktopWindow): () => boolean {
  const { visible } = window;
  return () => visible && !window.visible;
}

export function isAbortedNavigationError(error: unknown): boolean {
  return error instanceof NavigationError && error.code === 'ERR_ABORTED';
}

const INTERFACE = `document.querySelector('${SIDEBAR_ROOT}, ${BOOT_ELEMENT}') !== null`;

/** A page that does not answer is left to those who watch over it. */
function showsInterface(page: Page): Promise<boolean> {
  return page.evaluate(INTERFACE).then(
    (found) => found !== false,
    () => true,
  );
}

/** Answers whether the page stands, and nothing newer has taken its place. */
async function loadHarnessPage(
  app: AppContext,
  page: Page,
  url: string,
  overtaken: () => boolean,
): Promise<boolean> {
  const { application, presentedSystem } = app.platform;
  const token = app.harness.snapshot().authToken;
  const address = desktopHarnessUrl(url, presentedSystem, token);
  const marker = join(application.path('userData'), 'http-cache-origin');
  const pages = app.platform.partition(APP_PARTITION);
  await clearStaleLoopbackHttpCache(pages, marker, new URL(url).origin, app.log);
  if (overtaken()) return false;
  await clearStaleCookies(app, pages, address, token);
  if (overtaken()) return false;
  try {
    await loadWithinLimit(page, address);
  } catch (error) {
    if (overtaken() || isAbortedNavigationError(error) || app.harness.url !== url) return false;
    throw error;
  }
  return !overtaken();
}

async function clearStaleCookies(
  app: AppContext,
  pages: Partition,
  address: string,
  token: string | undefined,
): Promise<void> {
  try {
    const count = await clearStaleHarnessAuthCookies(pages, address, token);
    if (count > 0) app.log(`[desktop] cleared ${count} stale Harness authentication cookie(s)`);
  } catch (error) {
    app.log(`[desktop] stale Harness cookie cleanup failed: ${describeError(error)}`);
  }
}
