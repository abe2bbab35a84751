import { setTimeout as sleep } from 'node:timers/promises';
import { createSignal } from '../../common/signal.ts';
import type { Bounds, DesktopWindow, Size, WindowOptions } from '../platform.ts';
import type { BrowserWindow } from './browser-window.ts';
import type { OuterEvent, OuterWindowState } from './outer-channel.ts';
import type { ProtocolSession } from './protocol.ts';

type Place = Pick<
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

/** Whether a window is on the screen, where, and how large. */
export interface WindowGeometry extends Place {
  /** Brings it up, without the keyboard. */
  show(): void;
  /** Does what changes the window's state, one after the other; a window that has ended does nothing. */
  command(work: (window: BrowserWindow) => Promise<unknown>): void;
  hear(event: Extract<OuterEvent, { readonly type: 'window' }>): void;
  end(): void;
}

/** Beyond every screen, as far as windows can be. Some systems leave a corner of them in view. */
export const OFFSCREEN_POSITION = { left: 30_000, top: 30_000 };
/**
 * Timeout for the first picture of a window. It takes less than 0.1 s, and much longer on a busy
 * computer, where the window would otherwise appear light in dark mode. A window on a locked screen may
 * never be drawn.
 */
const DRAWING_TIMEOUT_MS = 1500;
/** A busy system can give a window its first size only after it was maximised, which undoes that. */
const MAXIMISING_ATTEMPTS = 3;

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
  /** Whether the app has brought the window up. */
  let shown = false;
  /** Once it has appeared, a window is only hidden by minimising it: the browser knows no more. */
  let appeared = false;
  let state: OuterWindowState = 'normal';
  let maximized = false;
  /** Before it filled the screen. */
  let wasMaximized = false;
  /** Until the window says that it is maximised. */
  let attempts = 0;
  let bounds: Bounds = { x: 0, y: 0, ...position, width, height };
  let contentSize: Size = { width, height };
  let latest: Promise<unknown> = opening;
  let underway = 0;

  function command(work: (window: BrowserWindow) => Promise<unknown>): void {
    underway += 1;
    latest = latest
      .then(() => opening)
      .then((window) => (ended ? undefined : work(window)))
      .catch(() => {})
      .finally(() => {
        underway -= 1;
        if (underway === 0) void opening.then(({ call }) => call('tellWindow')).catch(() => {});
      });
  }

  const describe = () =>
    JSON.stringify({ bounds, contentSize, maximized, fullScreen: state === 'fullscreen' });

  function setState(windowState: OuterWindowState): void {
    command(({ windowId }) =>
      browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } }),
    );
  }

  /** First it gets its size, out of sight: a window that grows on the screen is empty for a moment. */
  async function appear({ windowId, call, outerPage }: BrowserWindow): Promise<void> {
    const bounds = { ...OFFSCREEN_POSITION, width, height };
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
    // The picture comes once all of it has been drawn.
    const clip = { x: 0, y: 0, width: 1, height: 1, scale: 1 };
    const drawn = outerPage.send('Page.captureScreenshot', { clip }).catch(() => {});
    await Promise.race([drawn, sleep(DRAWING_TIMEOUT_MS, undefined, { ref: false })]);
    await call('appear');
  }

  function minimize(): void {
    // The browser does one after the other, or nothing.
    if (state === 'fullscreen') setState('normal');
    setState('minimized');
  }

  function fillScreen(): void {
    attempts = MAXIMISING_ATTEMPTS;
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
      else command(appear);
      appeared = true;
      if (maximized) fillScreen();
    },
    hide() {
      shown = false;
      if (appeared) minimize();
    },
    minimize,
    restore() {
      if (state !== 'minimized') return;
      setState('normal');
      if (maximized) fillScreen();
    },
    maximize() {
      maximized = true;
      if (shown) fillScreen();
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
    command,
    hear(event) {
      // A window that has yet to appear knows nothing of how it will. And what comes while the app
      // changes it is half of a change; the whole is told when that is done.
      if (!appeared || underway > 0) return;
      if (event.state !== 'normal') attempts = 0;
      if (attempts > 0) {
        attempts -= 1;
        setState('maximized');
        return;
      }
      const before = describe();
      // A person brought it back from the task bar.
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
