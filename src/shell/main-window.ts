import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { originOf, secureWindow } from '../browser/index.ts';
import { DEVELOPMENT_MODE_ARGUMENT, environmentArguments, windowGround } from '../common/brand.ts';
import { describeError } from '../common/errors.ts';
import { type DesktopWindow, NavigationError, type Page } from '../platform/index.ts';
import type { AppContext } from './context.ts';
import {
  clearStaleHarnessAuthCookies,
  clearStaleLoopbackHttpCache,
  desktopHarnessUrl,
  loadWithinLimit,
  shouldLoadHarnessUrl,
} from './harness-page.ts';
import { iconName } from './installation.ts';
import { harnessLocale } from './preferences.ts';
import type { StartupFailureViewModel } from './startup-failure.ts';
import { MIN_WINDOW_HEIGHT, MIN_WINDOW_WIDTH } from './window-state.ts';

/** "automatic" is the app's own doing, "user" a person who asked for the window. */
export type FocusIntent = 'automatic' | 'user';

/** The running harness's address; only then does what listens there belong to us. */
export function runningHarnessUrl(app: AppContext): string | undefined {
  const snapshot = app.runtime?.snapshot();
  return snapshot?.phase === 'ready' ? snapshot.url : undefined;
}

export function isRunningHarness(app: AppContext, address: string): boolean {
  const origin = originOf(runningHarnessUrl(app));
  return origin !== undefined && originOf(address) === origin;
}

/** Makes the one main window, hidden. The first page drawn into it shows it. */
export function createWindow(app: AppContext): DesktopWindow {
  const { platform, windowState } = app;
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
      script: readFileSync(join(platform.application.resourcesDirectory, 'page-bridge.js'), 'utf8'),
      arguments: [
        ...environmentArguments(app.environment.name),
        ...(platform.application.packaged ? [] : [DEVELOPMENT_MODE_ARGUMENT]),
      ],
      initialData: () => app.desktopStorageManager.entries(),
    },
  });
  windowState.track(window);
  if (state.isMaximized) window.maximize();

  window.onClose((event) => {
    app.desktopStorageManager.flushSync();
    // On Windows the agent goes on working; starting the app again brings the window back.
    if (platform.presentedSystem === 'win32' && !app.quitting) {
      event.preventDefault();
      window.hide();
    }
  });
  window.onFocus(() => void app.sessionGuard?.revalidate());
  secureWindow(window.page, {
    isRunningHarness: (address) => isRunningHarness(app, address),
    openExternal: (address) => void platform.openExternal(address).catch(() => {}),
  });
  window.onClosed(() => {
    if (app.mainWindow === window) app.mainWindow = undefined;
    // On macOS the app stays, and the next start of it shows the failure again.
    if (platform.presentedSystem !== 'darwin') app.startupFailurePage.dismiss();
    app.signInGate.resolveLoginAction({ type: 'closed' });
  });
  app.mainWindow = window;
  return window;
}

interface OwnPage {
  readonly name: 'splash' | 'login';
  readonly query: Readonly<Record<string, string>>;
  /** The same address always shows the same, so a window that has it is left as it is. */
  readonly unchanging?: boolean;
}

/** How every page of the app's own is drawn: the latest draw owns the window. */
export async function drawOwnPage(
  app: AppContext,
  { name, query, unchanging = false }: OwnPage,
): Promise<void> {
  if (app.browserLost) return;
  const window = app.mainWindow ?? createWindow(app);
  const { page } = window;
  const closed = closedSinceNow(window);
  const overtaken = beginDraw(app, window);
  const address = pathToFileURL(join(app.platform.application.resourcesDirectory, `${name}.html`));
  for (const [key, value] of Object.entries(query)) address.searchParams.set(key, value);

  if (!unchanging || page.address !== address.href) {
    try {
      await page.load(address.href);
    } catch (error) {
      // An overtaken load is never repeated, or it would take the window back.
      if (!overtaken() && !isAbortedNavigationError(error)) throw error;
    }
  }
  if (!overtaken() && !closed()) raiseWindowWithoutStealingFocus(app, window, 'automatic');
}

/** A person who closes the window while a page is on its way does not want it back with the page. */
function closedSinceNow(window: DesktopWindow): () => boolean {
  const { visible } = window;
  return () => visible && !window.visible;
}

/** Stops what the window was loading. The answer tells whether a newer draw has taken it since. */
function beginDraw(app: AppContext, window: DesktopWindow): () => boolean {
  app.mainWindowNavigationVersion += 1;
  const version = app.mainWindowNavigationVersion;
  window.page.stop();
  return () => window.destroyed || version !== app.mainWindowNavigationVersion;
}

export function isAbortedNavigationError(error: unknown): boolean {
  return error instanceof NavigationError && error.code === 'ERR_ABORTED';
}

export async function showSplash(app: AppContext): Promise<void> {
  await drawOwnPage(app, {
    name: 'splash',
    query: { theme: systemTheme(app), locale: harnessLocale(app) },
    unchanging: true,
  });
}

export async function drawStartupFailurePage(
  app: AppContext,
  model: StartupFailureViewModel,
): Promise<void> {
  await drawOwnPage(app, {
    name: 'splash',
    query: {
      theme: systemTheme(app),
      locale: model.locale,
      icon: iconName(app.platform),
      view: 'failure',
    },
  });
}

function systemTheme(app: AppContext): string {
  return app.platform.theme.dark ? 'dark' : 'light';
}

/** Shows the harness page, unless nobody is signed in; or, in its place, that it did not load. */
export async function openHarness(
  app: AppContext,
  url: string,
  focusIntent: FocusIntent = 'automatic',
): Promise<void> {
  try {
    await showHarnessPage(app, url, focusIntent);
  } catch (error) {
    const logs = app.runtime?.snapshot().logs ?? [];
    await app.startupFailurePage.show({
      kind: 'renderer-crash',
      message: describeError(error),
      logs,
    });
  }
}

/** The same, but rejects when the page did not load. */
export async function showHarnessPage(
  app: AppContext,
  url: string,
  focusIntent: FocusIntent = 'automatic',
): Promise<void> {
  if (!app.signInWall.allows('open the Harness window') || app.browserLost) return;
  const window = app.mainWindow ?? createWindow(app);
  const closed = closedSinceNow(window);
  if (shouldLoadHarnessUrl(window.page.address, url)) {
    const shown = await loadHarnessPage(app, window, url);
    if (!shown) return;
    app.startupFailurePage.dismiss();
  }
  if (closed() || app.runtime?.snapshot().url !== url) return;
  raiseWindowWithoutStealingFocus(app, window, focusIntent);
}

async function loadHarnessPage(
  app: AppContext,
  window: DesktopWindow,
  url: string,
): Promise<boolean> {
  const overtaken = beginDraw(app, window);
  const { page } = window;
  const token = app.runtime?.snapshot().authToken;
  const address = desktopHarnessUrl(url, app.platform.presentedSystem, token);
  const marker = join(app.platform.application.path('userData'), 'http-cache-origin');
  await clearStaleLoopbackHttpCache(page, marker, new URL(url).origin, app.log);
  if (overtaken()) return false;
  await clearStaleCookies(app, page, address, token);
  if (overtaken()) return false;
  try {
    await loadWithinLimit(page, address);
  } catch (error) {
    if (overtaken() || isAbortedNavigationError(error) || runningHarnessUrl(app) !== url) {
      return false;
    }
    throw error;
  }
  return !overtaken();
}

async function clearStaleCookies(
  app: AppContext,
  page: Page,
  address: string,
  token: string | undefined,
): Promise<void> {
  try {
    const count = await clearStaleHarnessAuthCookies(page, address, token);
    if (count > 0) app.log(`[desktop] cleared ${count} stale Harness authentication cookie(s)`);
  } catch (error) {
    app.log(`[desktop] stale Harness cookie cleanup failed: ${describeError(error)}`);
  }
}

/** A start-up, or a harness that became ready, never takes the keyboard from another application. */
export function raiseWindowWithoutStealingFocus(
  app: AppContext,
  window: DesktopWindow,
  intent: FocusIntent,
): void {
  if (window.destroyed) return;
  const behindAnother = window.visible && !window.focused;
  if (app.platform.presentedSystem === 'darwin' && intent === 'automatic' && behindAnother) {
    window.showInactive();
    return;
  }
  if (window.minimized) window.restore();
  window.show();
}
