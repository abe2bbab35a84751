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
import type { PageDocument } from './documents.ts';
import { evaluateInPage } from './evaluate.ts';
import type { MenuPosition } from './outer-channel.ts';
import { createPage, type PageContext } from './page.ts';
import { applyThemeAndLanguage, type ThemeAndLanguage } from './theme-and-language.ts';
import { reportKeyboardFocus } from './view.ts';
import { createWindowFocus } from './window-focus.ts';
import { createWindowGeometry } from './window-geometry.ts';
import { createWindowInput } from './window-input.ts';
import { createWindowViews } from './window-views.ts';

export interface WindowDependencies extends PageContext, ThemeAndLanguage {
  readonly opening: Promise<BrowserWindow>;
  readonly options: WindowOptions;
  /** There is no title bar, and the window is moved by the top of its page. */
  readonly movedByPage: boolean;
  /** Whose keys count. */
  readonly system: SystemName;
  readonly menus: Menus;
  /** The window has a button for the application's menu. */
  readonly menuButton: boolean;
  /** In a page that may use the clipboard. */
  readonly runScript: (expression: string) => Promise<unknown>;
  readonly onClosed: () => void;
}

export interface OwnedWindow {
  readonly window: DesktopWindow;
  readonly opening: Promise<BrowserWindow>;
  /** The browser is gone: the window was not closed, there is no window any more. */
  end(): void;
}

/** Opens it too. */
const MENU_KEY = 'F10';

/** A window with its page, and whatever else is opened in it. */
export function createWindow(parts: WindowDependencies): OwnedWindow {
  const { opening, connection, theme, menus, options, log } = parts;
  const { browser } = connection;
  const onListenerError = (error: unknown) =>
    log(`[platform] a window listener failed: ${describeError(error)}`);
  const closeRequests = createSignal<[Cancellable]>(onListenerError);
  const closed = createSignal<[]>(onListenerError);
  const contextMenus = createSignal<[ContextMenuRequest]>(onListenerError);
  const place = createWindowGeometry({ opening, browser, options, onListenerError });
  const focus = createWindowFocus({ askParts: askForKeyboard, onListenerError });
  const input = createWindowInput();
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
    ...parts,
    view: opening.then(({ mainView }) =>
      applyThemeAndLanguage(mainView, parts, options.backgroundColor),
    ),
    bridge: options.bridge,
    movesWindow: parts.movedByPage,
    shortcuts: { system: parts.system, keys: Object.keys(options.shortcuts ?? {}) },
    onMessage: (message, document) => hear(page, message, document),
  });
  const views = createWindowViews({
    ...parts,
    input,
    hear,
    page,
    pageHasKeyboard: () => focus.has(page),
  });

  withWindow((window) => {
    const { outerPage, targetId } = window;
    // While its page is between two documents, a person's keys are the browser's, "reload" among them.
    let reloading = false;
    outerPage.on('Page.frameStartedNavigating', ({ frameId }) => {
      reloading ||= frameId === targetId;
    });
    outerPage.on('Page.frameStoppedLoading', ({ frameId }) => {
      reloading &&= frameId !== targetId;
    });
    outerPage.on('Page.javascriptDialogOpening', ({ type }) => {
      // The browser shows a question of its own unless it is answered at once.
      outerPage.tell('Page.handleJavaScriptDialog', { accept: closing });
      if (type === 'beforeunload' && !closing && !reloading) requestClose();
      reloading = false;
    });
    // Only a page that a person has used may ask before it is left.
    outerPage.tell('Runtime.evaluate', {
      expression: 'addEventListener("beforeunload", (event) => event.preventDefault())',
      userGesture: true,
    });
    void outerPage.ended.then(() => finish(true));
    window.onEvent((event) => {
      if (event.type === 'focus') focus.tell(window, event.focused);
      else if (event.type === 'window') place.hear(event);
      else if (event.type === 'typing') input.setTyping(window, event.typing, undefined);
      else if (event.type === 'stray-key') input.returnKey(event);
      else if (event.type === 'key') press(event.pressed);
      else if (event.type === 'menu') openMenu(menus.applicationMenu(), 'button');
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

  function setColors(look: WindowColors): void {
    withWindow(({ call }) => void call('setColors', look).catch(() => {}));
  }

  /** Of all that is the app's own here; strangers' pages can be made to believe that they have it. */
  async function askForKeyboard(): Promise<boolean> {
    const { outerPage, mainView } = await opening;
    const parts = [outerPage, ...[mainView, ...views.overlays].map(({ session }) => session)];
    const answers = parts.map(async (part) => {
      if (!(await evaluateInPage<boolean>(part, 'document.hasFocus()')))
        throw new Error('Without it.');
    });
    return Promise.any(answers).then(
      () => true,
      () => false,
    );
  }

  /** What the page in any of the window's views tells of the person in front of it. */
  function hear(sender: object, message: PageMessage, document?: PageDocument): void {
    if (document) input.addDocument(document);
    if (sender === page) withWindow(({ mainView }) => reportKeyboardFocus(mainView, message));
    if (message.type === 'focus') focus.tell(sender, message.focused);
    else if (message.type === 'typing') input.setTyping(sender, message.typing, document);
    else if (message.type === 'stray-key') input.returnKey(message);
    else if (message.type === 'controls') {
      withWindow(({ call }) => void call('setPageControls', message.boxes).catch(() => {}));
    } else if (message.type === 'shortcut') options.shortcuts?.[message.key]?.();
    else if (message.type === 'key') press(message.pressed);
    // What lies over the page keeps its size, and has no menu.
    else if (sender !== page) return;
    else if (message.type === 'wheel-zoom') page.zoom(message.larger ? 'in' : 'out');
    else if (message.type === 'context-menu') contextMenus.emit(contextMenuRequest(message.target));
  }

  function press(pressed: PressedKey): void {
    if (pressed.key === MENU_KEY && parts.menuButton) openMenu(menus.applicationMenu(), 'button');
    else menus.press(pressed, window);
  }

  function openMenu({ rows, choose }: OpenMenu, place: MenuPosition): void {
    // The app has none yet.
    if (rows.length === 0) return;
    withWindow(({ call }) => {
      call('showMenu', rows, place).then(
        (row) => {
          if (row !== null) choose(row, window);
        },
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
        if (image) await copyPictureAt(mainView, image, parts.runScript);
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
    place.end();
    focus.end();
    views.end();
    endPage();
    if (!byClosing) return;
    closed.emit();
    parts.onClosed();
  }

  const window: DesktopWindow = Object.freeze({
    page,
    get destroyed() {
      return destroyed;
    },
    get visible() {
      return place.visible;
    },
    get minimized() {
      return place.minimized;
    },
    get maximized() {
      return place.maximized;
    },
    get fullScreen() {
      return place.fullScreen;
    },
    get focused() {
      return focus.focused && place.visible && !place.minimized;
    },
    get bounds() {
      return place.bounds;
    },
    get contentSize() {
      return place.contentSize;
    },
    show() {
      place.show();
      place.command(async ({ targetId, mainView }) => {
        await browser.send('Target.activateTarget', { targetId });
        await mainView.call('focus');
      });
    },
    showInactive: place.show,
    hide: place.hide,
    minimize: place.minimize,
    restore: place.restore,
    maximize: place.maximize,
    setFullScreen: place.setFullScreen,
    setColors,
    close: requestClose,
    openOverlay: views.openOverlay,
    openGuest: views.openGuest,
    onClose: closeRequests.subscribe,
    onClosed: closed.subscribe,
    onFocus: focus.onGained,
    onBlur: focus.onLost,
    onContextMenu: contextMenus.subscribe,
    onBoundsChanged: place.onBoundsChanged,
  });
  return { window, opening, end: () => finish(false) };
}
