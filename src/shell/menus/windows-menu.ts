import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { environmentArguments } from '../../common/brand.ts';
import type { Language } from '../../common/language.ts';
import type { Bounds, DesktopWindow, Size } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import type { CoreServices } from '../core-services.ts';
import { showUnexpectedError } from '../errors.ts';
import {
  closeWindowsMenu,
  titlebarRequests,
  windowsMenuRequests,
  windowsMenuThemeChanged,
} from '../page-api.ts';
import { ownPageAddress } from '../process/installation.ts';
import { COOLDOWN_MS, createRendererReloadBudget } from '../recovery/reload-budget.ts';
import { isAbortedNavigationError, WINDOWS_TITLEBAR_HEIGHT } from '../window/harness-page.ts';

/** Width of the system's caption buttons at the top right of the window. */
const WINDOWS_CAPTION_CONTROLS_WIDTH = 140;
const WINDOWS_MENU_BUTTON_WIDTH = 44;
const WINDOWS_MENU_PANEL_WIDTH = 304;
const WINDOWS_MENU_PANEL_MAX_HEIGHT = 760;

/** Application menu in the window on Windows: a small page beside the caption buttons. */
export interface WindowsMenu {
  /**
   * Resizes the menu's view. Use `notifyRenderer` unless the menu's page itself has asked for the
   * change.
   */
  setWindowsMenuOpen(open: boolean, options: { readonly notifyRenderer: boolean }): void;
  setDark(dark: boolean): void;
  setLanguage(language: Language): void;
}

/** Adds the menu to the window. It closes with the window. */
export function attachWindowsMenuView(core: CoreServices, window: DesktopWindow): WindowsMenu {
  const { application, theme } = core.platform;
  let windowsMenuOpen = false;
  let windowsMenuDark = theme.dark;

  const bounds = () =>
    windowsMenuViewBounds(window.contentSize, windowsMenuOpen, window.fullScreen);
  const view = window.openOverlay({
    bounds: bounds(),
    bridge: {
      script: readFileSync(join(application.resourcesDirectory, 'windows-menu.js'), 'utf8'),
      arguments: environmentArguments(core.environment.name),
      initialData: () => undefined,
    },
  });

  function setWindowsMenuOpen(open: boolean, { notifyRenderer }: { notifyRenderer: boolean }) {
    windowsMenuOpen = open;
    view.setBounds(bounds());
    if (notifyRenderer) view.page.push(closeWindowsMenu);
  }

  const pushTheme = () => view.page.push(windowsMenuThemeChanged, windowsMenuDark);
  view.page.onLoadFinished(pushTheme);
  window.onBoundsChanged(() => view.setBounds(bounds()));
  window.onBlur(() => setWindowsMenuOpen(false, { notifyRenderer: true }));

  function load(locale = core.locale()): void {
    const query = { locale, theme: windowsMenuDark ? 'dark' : 'light' };
    view.page.load(ownPageAddress(application, 'windows-menu', query)).catch((error) => {
      // The window was closed, or the user has chosen another language again.
      if (!isAbortedNavigationError(error)) showUnexpectedError(core, error);
    });
  }
  const budget = createRendererReloadBudget();
  /**
   * Reloads the menu after a crash. Waits if it has crashed too often, because nothing else would
   * bring it back.
   */
  function loadAgain(): void {
    if (window.destroyed) return;
    if (budget.take(performance.now())) load();
    else setTimeout(loadAgain, COOLDOWN_MS).unref();
  }
  view.page.onCrashed(({ reason, exitCode }) => {
    if (['clean-exit', 'killed'].includes(reason)) return;
    core.log(
      `[desktop] windows menu view render-process-gone: reason=${reason} exitCode=${exitCode}`,
    );
    // The menu is closed when its page has reloaded.
    setWindowsMenuOpen(false, { notifyRenderer: false });
    loadAgain();
  });
  load();

  return Object.freeze<WindowsMenu>({
    setWindowsMenuOpen,
    setDark(dark) {
      windowsMenuDark = dark;
      pushTheme();
    },
    setLanguage(language) {
      setWindowsMenuOpen(false, { notifyRenderer: false });
      load(language);
    },
  });
}

/**
 * Returns the menu's position in the window's page. A full-screen window has no caption buttons.
 */
export function windowsMenuViewBounds(
  content: Size,
  menuOpen: boolean,
  fullscreen = false,
): Bounds {
  const contentWidth = Math.max(0, Math.floor(content.width));
  const contentHeight = Math.max(0, Math.floor(content.height));
  const captionWidth = fullscreen ? 0 : Math.min(WINDOWS_CAPTION_CONTROLS_WIDTH, contentWidth);
  const [wantedWidth, wantedHeight] = menuOpen
    ? [WINDOWS_MENU_PANEL_WIDTH, WINDOWS_MENU_PANEL_MAX_HEIGHT]
    : [WINDOWS_MENU_BUTTON_WIDTH, WINDOWS_TITLEBAR_HEIGHT];
  const width = Math.min(wantedWidth, contentWidth - captionWidth);
  const height = Math.min(wantedHeight, contentHeight);
  return { x: contentWidth - captionWidth - width, y: 0, width, height };
}

/** Registers the requests of the menu's page and of the page below it. */
export function registerWindowsMenuRequests({ window, requests }: AppServices): void {
  requests.handle(windowsMenuRequests.setOpen, ([open]) => {
    if (typeof open !== 'boolean') {
      throw new Error('The application menu state must be a boolean.');
    }
    window.windowsMenu?.setWindowsMenuOpen(open, { notifyRenderer: false });
    return { ok: true };
  });
  requests.handle(titlebarRequests.closeMenu, () => {
    window.windowsMenu?.setWindowsMenuOpen(false, { notifyRenderer: true });
    return { ok: true };
  });
}
