import { describeError } from '../../common/errors.ts';
import { createSignal } from '../../common/signal.ts';
import type { PressedKey } from '../menu/keys.ts';
import type { Menus, OpenMenu } from '../menu/menus.ts';
import type {
  Cancellable,
  ContextMenuRequest,
  DesktopWindow,
  SystemName,
  WindowColors,
  WindowOptions,
} from '../platform.ts';
import type { ContextTarget, PageMessage } from './bridge-channel.ts';
import type { BrowserWindow } from './browser-window.ts';
import { copyPictureAt } from './copy-picture.ts';
import type { ConnectedPage } from './documents.ts';
import { evaluateInPage } from './evaluate.ts';
import { createWindowFocus } from './keyboard/window-focus.ts';
import { createWindowKeyboard } from './keyboard/window-keyboard.ts';
import type { MenuPosition, WindowButton } from './outer-channel.ts';
import { createPage, type PageContext } from './page.ts';
import { applyThemeAndLanguage, type ThemeAndLanguage } from './theme-and-language.ts';
import { createWindowGeometry } from './window-geometry.ts';
import { createWindowViews } from './window-views.ts';

export interface WindowDependencies extends PageContext, ThemeAndLanguage {
  readonly pageOrigin: string | undefined;
  readonly opening: Promise<BrowserWindow>;
  readonly options: WindowOptions;
  /** True if the window has no title bar, so that the user moves it by the top of its page. */
  readonly movedByPage: boolean;
  /** System whose keyboard shortcuts apply. */
  readonly system: SystemName;
  readonly menus: Menus;
  /** True if the window has a button for the application menu. */
  readonly menuButton: boolean;
  /** Runs a script in a page that may use the clipboard. */
  readonly runScript: (expression: string) => Promise<unknown>;
  readonly onClosed: () => void;
  /** True if the system lets the user quit the browser itself. */
  readonly canQuitBrowser: boolean;
  readonly quit: () => void;
}

export interface OwnedWindow {
  readonly window: DesktopWindow;
  readonly opening: Promise<BrowserWindow>;
  /** Call when the browser has ended. The window then ends without an `onClosed`. */
  end(): void;
}

/** Opens the application menu, like its button. */
const MENU_KEY = 'F10';

/** Creates a window with its page, and with overlays and guests as they are opened. */
export function createWindow(dependencies: WindowDependencies): OwnedWindow {
  const { opening, connection, theme, menus, options, log } = dependencies;
  const { browser } = connection;
  const onListenerError = (error: unknown) =>
    log(`[platform] a window listener failed: ${describeError(error)}`);
  const closeRequests = createSignal<[Cancellable]>(onListenerError);
  const closed = createSignal<[]>(onListenerError);
  const contextMenus = createSignal<[ContextMenuRequest]>(onListenerError);
  const geometry = createWindowGeometry({ opening, browser, options, onListenerError });
  const focus = createWindowFocus({ checkParts: checkFocus, onListenerError });
  const keyboard = createWindowKeyboard({ opening, focus });
  const windowButtons: Readonly<Record<WindowButton, () => void>> = {
    minimize: geometry.minimize,
    maximize: geometry.toggleMaximized,
    close: requestClose,
  };
  let destroyed = false;
  let closing = false;

  const withWindow = (work: (window: BrowserWindow) => void) =>
    void opening.then(
      (window) => {
        if (!destroyed) work(window);
      },
      () => {},
    );
  setColors({ dark: theme.dark, background: options.backgroundColor });

  const { page, end: endPage } = createPage({
    ...dependencies,
    keyboard,
    view: opening.then(({ mainView }) =>
      applyThemeAndLanguage(mainView, dependencies, options.backgroundColor),
    ),
    bridge: options.bridge,
    pageOrigin: dependencies.pageOrigin,
    movesWindow: dependencies.movedByPage,
    shortcuts: { system: dependencies.system, keys: Object.keys(options.shortcuts ?? {}) },
    onMessage: (message, document) => onPageMessage(page, message, document),
  });
  const views = createWindowViews({
    ...dependencies,
    keyboard,
    onPageMessage,
    page,
  });

  withWindow((window) => {
    const { outerPage, targetId } = window;
    // Between two documents of the window's page, the browser handles the user's keys itself. Then
    // "reload" would reload the outer page.
    let isReloading = false;
    outerPage.on('Page.frameStartedNavigating', ({ frameId }) => {
      isReloading ||= frameId === targetId;
    });
    outerPage.on('Page.frameStoppedLoading', ({ frameId }) => {
      isReloading &&= frameId !== targetId;
    });
    outerPage.on('Page.javascriptDialogOpening', ({ type }) => {
      // The browser shows its own dialog unless the response comes at once.
      outerPage.tell('Page.handleJavaScriptDialog', { accept: closing });
      if (type === 'beforeunload' && !closing && !isReloading) requestClose();
      isReloading = false;
    });
    // The browser only respects this listener after a user gesture in the page.
    outerPage.tell('Runtime.evaluate', {
      expression: 'addEventListener("beforeunload", (event) => event.preventDefault())',
      userGesture: true,
    });
    void outerPage.ended.then(() => {
      // On macOS, another process of the browser shows the window, and has a menu with "Quit". That
      // ends the process, which closes the window without a question.
      const isQuit = dependencies.canQuitBrowser && !destroyed && !closing;
      finish(true);
      if (isQuit) dependencies.quit();
    });
    window.onEvent((event) => {
      keyboard.reportOuter(event);
      if (event.type === 'window') geometry.update(event);
      else if (event.type === 'key') press(event.pressed);
      else if (event.type === 'menu') openMenu(menus.applicationMenu(), 'button');
      else if (event.type === 'window-button') windowButtons[event.name]();
      else if (event.type === 'pinch')
        outerPage.tell('Emulation.setPageScaleFactor', { pageScaleFactor: 1 });
    });
    const { width, height, position, minimumWidth, minimumHeight } = options;
    void window
      .call('prepare', { width, height, position, minimumWidth, minimumHeight })
      .catch(() => {});
  });
  opening.catch((error) => {
    log(`[platform] a window did not open: ${describeError(error)}`);
    finish(true);
  });

  function setColors(colors: WindowColors): void {
    withWindow(({ call }) => void call('setColors', colors).catch(() => {}));
  }

  /**
   * Returns true if one of the app's own pages in the window has the focus. Guests are not asked,
   * because focus emulation makes them report a focus that they do not have.
   */
  async function checkFocus(): Promise<boolean> {
    const { outerPage, mainView } = await opening;
    const ownPages = [outerPage, ...[mainView, ...views.overlays].map(({ session }) => session)];
    const checks = ownPages.map(async (part) => {
      if (!(await evaluateInPage<boolean>(part, 'document.hasFocus()')))
        throw new Error('Without it.');
    });
    return Promise.any(checks).then(
      () => true,
      () => false,
    );
  }

  /** Handles what the page in any of the window's views reports about the user. */
  function onPageMessage(sender: object, message: PageMessage, document: ConnectedPage): void {
    if (message.type === 'keyboard') keyboard.report(message.report, document);
    else if (message.type === 'controls') {
      withWindow(({ call }) => void call('setPageControls', message.boxes).catch(() => {}));
    } else if (message.type === 'shortcut') options.shortcuts?.[message.key]?.();
    else if (message.type === 'key') press(message.pressed);
    // Overlays have no zoom and no context menu.
    else if (sender !== page) return;
    else if (message.type === 'wheel-zoom') page.zoom(message.larger ? 'in' : 'out');
    else if (message.type === 'context-menu') contextMenus.emit(contextMenuRequest(message.target));
  }

  function press(pressed: PressedKey): void {
    if (pressed.key === MENU_KEY && dependencies.menuButton)
      openMenu(menus.applicationMenu(), 'button');
    else menus.press(pressed, window);
  }

  function openMenu({ rows, choose }: OpenMenu, position: MenuPosition): void {
    // The app has not set a menu yet.
    if (rows.length === 0) return;
    withWindow(({ call }) => {
      call('showMenu', rows, position).then(
        // The chosen command may edit the page that has the keyboard.
        (row) => keyboard.giveBack(row === null ? undefined : async () => choose(row, window)),
        () => {},
      );
    });
  }

  function contextMenuRequest({ image, x, y, ...target }: ContextTarget): ContextMenuRequest {
    return {
      ...target,
      hasImage: image !== undefined,
      async copyImage() {
        const { mainView } = await opening;
        if (image) await copyPictureAt(mainView, image, dependencies.runScript);
      },
      popUp: (items) => openMenu(menus.contextMenu(items), { x, y }),
    };
  }

  function requestClose(): void {
    if (destroyed) return;
    let prevented = false;
    closeRequests.emit({
      preventDefault() {
        prevented = true;
      },
    });
    if (prevented) return;
    closing = true;
    withWindow(({ targetId }) => browser.tell('Target.closeTarget', { targetId }));
  }

  function finish(byClosing: boolean): void {
    if (destroyed) return;
    destroyed = true;
    geometry.end();
    focus.end();
    views.end();
    endPage();
    if (!byClosing) return;
    closed.emit();
    dependencies.onClosed();
  }

  const window: DesktopWindow = Object.freeze({
    page,
    get destroyed() {
      return destroyed;
    },
    get visible() {
      return geometry.visible;
    },
    get minimized() {
      return geometry.minimized;
    },
    get maximized() {
      return geometry.maximized;
    },
    get fullScreen() {
      return geometry.fullScreen;
    },
    get focused() {
      return focus.focused && geometry.visible && !geometry.minimized;
    },
    get bounds() {
      return geometry.bounds;
    },
    get contentSize() {
      return geometry.contentSize;
    },
    show() {
      geometry.show();
      geometry.enqueue(async ({ targetId, mainView }) => {
        await browser.send('Target.activateTarget', { targetId });
        // A menu over the page gives up the keyboard, because its command may need it.
        const isInOverlay = [...views.overlays].some(keyboard.isUsers);
        await (isInOverlay ? keyboard.give(mainView) : keyboard.giveBack());
      });
    },
    showInactive: geometry.show,
    hide: geometry.hide,
    minimize: geometry.minimize,
    restore: geometry.restore,
    maximize: geometry.maximize,
    setFullScreen: geometry.setFullScreen,
    setColors,
    close: requestClose,
    openOverlay: views.openOverlay,
    openGuest: views.openGuest,
    onClose: closeRequests.subscribe,
    onClosed: closed.subscribe,
    onFocus: focus.onGained,
    onBlur: focus.onLost,
    onContextMenu: contextMenus.subscribe,
    onBoundsChanged: geometry.onBoundsChanged,
  });
  return { window, opening, end: () => finish(false) };
}
