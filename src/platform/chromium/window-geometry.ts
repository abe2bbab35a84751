import { setTimeout as sleep } from 'node:timers/promises';
import { createSignal } from '../../common/signal.ts';
import type { Bounds, DesktopWindow, Size, WindowOptions } from '../platform.ts';
import type { BrowserWindow } from './browser-window.ts';
import type { OuterEvent, OuterWindowState } from './outer-channel.ts';
import type { ProtocolSession } from './protocol.ts';

type GeometryMembers = Pick<
  DesktopWindow,
  | 'visible'
  | 'minimized'
  | 'maximized'
  | 'fullScreen'
  | 'bounds'
  | 'contentSize'
  | 'hide'
  | 'minimize'
  | 'restore'
  | 'maximize'
  | 'setFullScreen'
  | 'onBoundsChanged'
>;

/** Visibility, state, position and size of a window. */
export interface WindowGeometry extends GeometryMembers {
  /** Shows the window without giving it the focus. */
  show(): void;
  /** Maximizes the window, or restores a maximized one. */
  toggleMaximized(): void;
  /** Queues work that changes the window's state. It is skipped if the window is closed by then. */
  enqueue(work: (window: BrowserWindow) => Promise<unknown>): void;
  /** Call when the outer page reports the window's state. */
  update(event: Extract<OuterEvent, { readonly type: 'window' }>): void;
  end(): void;
}

/**
 * Position beyond every screen, as far away as systems allow. Some systems keep a corner of the
 * window visible.
 */
export const OFFSCREEN_POSITION = { left: 30_000, top: 30_000 };
/**
 * Timeout for the first picture of a window. It takes less than 0.1 s, and much longer on a busy
 * computer, where the window would otherwise appear light in dark mode. A window on a locked screen
 * may never be drawn.
 */
const DRAWING_TIMEOUT_MS = 1500;
/** A busy system may apply the first size only after maximizing the window, which undoes that. */
const MAXIMIZE_ATTEMPTS = 3;

export function createWindowGeometry({
  opening,
  browser,
  options: { width, height, position },
  onListenerError,
}: {
  readonly opening: Promise<BrowserWindow>;
  readonly browser: ProtocolSession;
  readonly options: WindowOptions;
  readonly onListenerError: (error: unknown) => void;
}): WindowGeometry {
  const changed = createSignal<[]>(onListenerError);
  let ended = false;
  /** True if the app has shown the window, and not hidden it again. */
  let shown = false;
  /**
   * True after the first `show`. From then on `hide` minimizes the window, because the browser
   * cannot hide it.
   */
  let appeared = false;
  let state: OuterWindowState = 'normal';
  let maximized = false;
  /** True if the window was maximized before it entered full screen. */
  let wasMaximized = false;
  /** Remaining attempts to maximize the window. */
  let attempts = 0;
  let bounds: Bounds = { x: 0, y: 0, ...position, width, height };
  let contentSize: Size = { width, height };
  let latest: Promise<unknown> = opening;
  let pendingCount = 0;

  function enqueue(work: (window: BrowserWindow) => Promise<unknown>): void {
    pendingCount += 1;
    latest = latest
      .then(() => opening)
      .then((window) => (ended ? undefined : work(window)))
      .catch(() => {})
      .finally(() => {
        pendingCount -= 1;
        if (pendingCount === 0) void opening.then(({ call }) => call('tellWindow')).catch(() => {});
      });
  }

  const describe = () =>
    JSON.stringify({ bounds, contentSize, maximized, fullScreen: state === 'fullscreen' });

  function setState(windowState: OuterWindowState): void {
    enqueue(({ windowId }) =>
      browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } }),
    );
  }

  /**
   * Resizes and draws the window off the screen, because a window that grows on the screen is empty
   * for a moment.
   */
  async function appear({ windowId, call, outerPage }: BrowserWindow): Promise<void> {
    const bounds = { ...OFFSCREEN_POSITION, width, height };
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
    // A screenshot is only taken after the window was drawn.
    const clip = { x: 0, y: 0, width: 1, height: 1, scale: 1 };
    const drawn = Promise.allSettled([
      outerPage.send('Page.captureScreenshot', { clip }),
      call('fillWindow'),
    ]);
    await Promise.race([drawn, sleep(DRAWING_TIMEOUT_MS, undefined, { ref: false })]);
    await call('appear');
  }

  function minimize(): void {
    // The browser cannot minimize a window in full screen.
    if (state === 'fullscreen') setState('normal');
    setState('minimized');
  }

  function maximizeShown(): void {
    attempts = MAXIMIZE_ATTEMPTS;
    setState('maximized');
  }

  return {
    get visible() {
      return shown && !ended;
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
    get bounds() {
      return bounds;
    },
    get contentSize() {
      return contentSize;
    },
    show() {
      if (shown) return;
      shown = true;
      if (appeared) setState('normal');
      else enqueue(appear);
      appeared = true;
      if (maximized) maximizeShown();
    },
    hide() {
      shown = false;
      if (appeared) minimize();
      // A late report from before must not look like a user who restores the window.
      state = 'normal';
    },
    minimize,
    restore() {
      if (state !== 'minimized') return;
      setState('normal');
      if (maximized) maximizeShown();
    },
    maximize() {
      maximized = true;
      if (shown) maximizeShown();
    },
    toggleMaximized() {
      maximized = !maximized;
      if (maximized) return maximizeShown();
      // Otherwise the next report would repeat an attempt that this click has undone.
      attempts = 0;
      setState('normal');
    },
    setFullScreen(fullScreen) {
      if (fullScreen === (state === 'fullscreen')) return;
      if (fullScreen) {
        wasMaximized = maximized;
        setState('fullscreen');
        return;
      }
      setState('normal');
      if (wasMaximized) setState('maximized');
    },
    onBoundsChanged: changed.subscribe,
    enqueue,
    update(event) {
      // Ignores reports from before the first `show`, and those of unfinished changes. After the
      // last change, the state is requested once more.
      if (!appeared || pendingCount > 0) return;
      if (event.state !== 'normal') attempts = 0;
      if (attempts > 0) {
        attempts -= 1;
        setState('maximized');
        return;
      }
      const before = describe();
      // The user has restored it from the task bar.
      if (state === 'minimized' && event.state !== 'minimized') shown = true;
      state = event.state;
      if (state === 'minimized') return;
      maximized = state === 'maximized';
      bounds = event.bounds ?? bounds;
      contentSize = event.contentSize;
      if (shown && describe() !== before) changed.emit();
    },
    end() {
      ended = true;
    },
  };
}
