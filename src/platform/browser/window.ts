import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { createSignal } from '../../common/signal.ts';
import type { Bounds, Cancellable, DesktopWindow, Theme, WindowOptions } from '../platform.ts';
import { createPage, type PageOptions } from './page.ts';
import type { ProtocolSession } from './protocol.ts';
import type { ShellEvent, WindowState } from './shell-channel.ts';
import type { ShellWindow } from './shell-window.ts';

/** The keyboard passes from the page to the window's own parts and back; that is no loss of focus. */
const FOCUS_PASSES = 60;

export interface WindowParts
  extends Pick<PageOptions, 'scripts' | 'movesWindow' | 'ownPagesDirectory' | 'handlerOf'> {
  readonly opening: Promise<ShellWindow>;
  readonly browser: ProtocolSession;
  readonly theme: Theme;
  readonly options: WindowOptions;
  readonly onClosed: () => void;
  readonly log: Log;
}

export interface OwnedWindow {
  readonly window: DesktopWindow;
  readonly opening: Promise<ShellWindow>;
  /** The browser is gone: the window was not closed, there is no window any more. */
  end(): void;
}

export function createWindow(parts: WindowParts): OwnedWindow {
  const { opening, browser, theme, options, log } = parts;
  const onListenerError = (error: unknown) =>
    log(`[platform] a window listener failed: ${describeError(error)}`);
  const closeRequests = createSignal<[Cancellable]>(onListenerError);
  const closed = createSignal<[]>(onListenerError);
  const focusGained = createSignal<[]>(onListenerError);
  const boundsChanged = createSignal<[]>(onListenerError);

  let destroyed = false;
  let closing = false;
  /** Whether the app has brought the window up. */
  let shown = false;
  /** Once it has appeared, a window is only hidden by minimising it: the browser knows no more. */
  let appeared = false;
  let state: WindowState = 'normal';
  let maximized = false;
  let bounds: Bounds = {
    x: 0,
    y: 0,
    ...options.position,
    width: options.width,
    height: options.height,
  };
  let shellFocused = false;
  let pageFocused = false;
  let focused = false;
  let focusTimer: NodeJS.Timeout | undefined;
  /** The last of the commands that change the window's state; one begins when the former is over. */
  let latest: Promise<unknown> = opening;
  let underway = 0;

  const withWindow = (work: (window: ShellWindow) => void) =>
    void opening.then(
      (window) => {
        if (!destroyed) work(window);
      },
      () => {},
    );

  // Before the page prepares its view, so that its first document has them.
  withWindow(({ view }) =>
    view.tell('Emulation.setDefaultBackgroundColorOverride', {
      color: parseColor(options.backgroundColor),
    }),
  );
  const stopFollowingTheme = theme.onChanged(applyTheme);
  applyTheme();

  const { page, end: endPage } = createPage({
    ...parts,
    withWindow,
    opened: opening,
    bridge: options.bridge,
    onMessage(message) {
      if (message.type === 'controls') {
        withWindow((window) => void window.call('setPageControls', message.boxes).catch(() => {}));
      } else {
        pageFocused = message.focused;
        followFocus();
      }
    },
  });

  withWindow((window) => {
    const { shell } = window;
    shell.on('Page.javascriptDialogOpening', ({ type }) => {
      // The browser shows a question of its own unless it is answered at once.
      shell.tell('Page.handleJavaScriptDialog', { accept: closing });
      if (type === 'beforeunload' && !closing) requestClose();
    });
    // Only a page that a person has used may ask before it is left.
    shell.tell('Runtime.evaluate', {
      expression: 'addEventListener("beforeunload", (event) => event.preventDefault())',
      userGesture: true,
    });
    void shell.ended.then(() => finish(true));
    window.onEvent(hear);
    const { width, height, position, minimumWidth, minimumHeight } = options;
    void window
      .call('prepare', { width, height, position, minimumWidth, minimumHeight })
      .catch(() => {});
  });
  opening.catch((error) => {
    log(`[platform] a window did not open: ${describeError(error)}`);
    finish(true);
  });

  function applyTheme(): void {
    withWindow((window) => {
      const { dark } = theme;
      void window.call('setLook', { dark, background: options.backgroundColor }).catch(() => {});
      window.view.tell('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value: dark ? 'dark' : 'light' }],
      });
    });
  }

  function hear(event: ShellEvent): void {
    if (event.type === 'focus') {
      shellFocused = event.focused;
      followFocus();
    }
    if (event.type !== 'window') return;
    // Half of what the app is doing; the whole is told when it is done.
    if (underway > 0) return;
    const before = JSON.stringify({ bounds, maximized });
    // A person brought it back from the task bar.
    if (state === 'minimized' && event.state !== 'minimized') shown = true;
    state = event.state;
    if (state === 'minimized') return;
    maximized = state === 'maximized';
    bounds = event.bounds ?? bounds;
    if (shown && JSON.stringify({ bounds, maximized }) !== before) boundsChanged.emit();
  }

  function followFocus(): void {
    clearTimeout(focusTimer);
    if (shellFocused || pageFocused) {
      if (focused) return;
      focused = true;
      focusGained.emit();
    } else {
      focusTimer = setTimeout(() => {
        focused = false;
      }, FOCUS_PASSES);
    }
  }

  function command(work: (window: ShellWindow) => Promise<unknown>): void {
    underway += 1;
    latest = latest
      .then(() => opening)
      .then((window) => (destroyed ? undefined : work(window)))
      .catch(() => {})
      .finally(() => {
        underway -= 1;
        if (underway === 0) withWindow((window) => void window.call('tellWindow').catch(() => {}));
      });
  }

  function setState(windowState: WindowState): void {
    command(({ windowId }) =>
      browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } }),
    );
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
    clearTimeout(focusTimer);
    stopFollowingTheme();
    endPage();
    if (!byClosing) return;
    closed.emit();
    parts.onClosed();
  }

  function show(): void {
    if (shown) return;
    shown = true;
    if (appeared) setState('normal');
    else command((window) => window.call('appear'));
    appeared = true;
    if (maximized) setState('maximized');
  }

  const window: DesktopWindow = Object.freeze({
    page,
    get destroyed() {
      return destroyed;
    },
    get visible() {
      return shown && !destroyed;
    },
    get minimized() {
      return shown && state === 'minimized';
    },
    get maximized() {
      return maximized;
    },
    get fullScreen() {
      return state === 'fullscreen';
    },
    get focused() {
      return focused && shown && state !== 'minimized' && !destroyed;
    },
    get bounds() {
      return bounds;
    },
    show() {
      show();
      command(async ({ targetId, call }) => {
        await browser.send('Target.activateTarget', { targetId });
        await call('focusPage');
      });
    },
    showInactive: show,
    hide() {
      shown = false;
      if (appeared) setState('minimized');
    },
    restore() {
      if (state === 'minimized') setState('normal');
    },
    maximize() {
      maximized = true;
      if (shown) setState('maximized');
    },
    close: requestClose,
    onClose: closeRequests.subscribe,
    onClosed: closed.subscribe,
    onFocus: focusGained.subscribe,
    onBoundsChanged: boundsChanged.subscribe,
  });
  return { window, opening, end: () => finish(false) };
}

/** From "#rrggbb". */
function parseColor(color: string): { readonly r: number; readonly g: number; readonly b: number } {
  const value = Number.parseInt(color.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
