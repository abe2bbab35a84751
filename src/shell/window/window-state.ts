import { join } from 'node:path';
import { readJsonObject, writeTextAtomic } from '../../common/atomic-files.ts';
import { isFiniteNumber } from '../../common/records.ts';
import type { Bounds, DesktopWindow } from '../../platform/index.ts';

export interface WindowState {
  /**
   * Size and position of the window while it is neither maximized, minimized nor in full screen.
   */
  readonly width: number;
  readonly height: number;
  readonly x?: number;
  readonly y?: number;
  readonly isMaximized: boolean;
  readonly zoomLevel: number;
}

export const DEFAULT_WINDOW_WIDTH = 1380;
export const DEFAULT_WINDOW_HEIGHT = 900;
export const MIN_WINDOW_WIDTH = 900;
export const MIN_WINDOW_HEIGHT = 640;

const SAVE_DELAY_MS = 400;
/**
 * A saved position counts if the window's corner is at most this far outside a work area, and this
 * much of the window is inside.
 */
const OUTSIDE_MARGIN = 50;
const VISIBLE_PART = 100;
/** With a scale such as 110 or 175 %, a window becomes up to this much larger than requested. */
const ROUNDING = 4;

/** Saves the main window's size, position and zoom, so that it opens as the user left it. */
export class WindowStateManager {
  readonly #path: string;
  readonly #workAreas: () => readonly Bounds[];
  #state: WindowState;
  #saveTimer: NodeJS.Timeout | undefined;

  constructor(directory: string, workAreas: () => readonly Bounds[]) {
    this.#path = join(directory, 'window-state.json');
    this.#workAreas = workAreas;
    this.#state = readWindowState(this.#path);
  }

  getState(): WindowState {
    return this.#state;
  }

  /** Returns the size for a new window, and its last position if it would be visible there. */
  validateBounds(state: WindowState): Pick<WindowState, 'width' | 'height' | 'x' | 'y'> {
    const { x, y } = state;
    const areas = this.#workAreas();
    // A window that is larger than the system can draw would not open.
    const size = {
      width: Math.min(state.width, longest(areas, 'width') || DEFAULT_WINDOW_WIDTH),
      height: Math.min(state.height, longest(areas, 'height') || DEFAULT_WINDOW_HEIGHT),
    };
    const visible =
      x !== undefined && y !== undefined && areas.some((area) => isInside(area, x, y));
    return visible ? { ...size, x, y } : size;
  }

  track(window: DesktopWindow): void {
    window.onBoundsChanged(() => {
      const { maximized, minimized, fullScreen, bounds } = window;
      // A busy system reports "maximized" some time after the new size.
      const wholeScreen = this.#workAreas().some((area) => covers(bounds, area));
      const normal = !maximized && !minimized && !fullScreen && !wholeScreen;
      this.#change({ ...(normal ? this.#withoutRounding(bounds) : {}), isMaximized: maximized });
    });
    window.page.onZoomChanged(() => {
      const { zoomLevel } = window.page;
      if (isFiniteNumber(zoomLevel)) this.#change({ zoomLevel });
    });
    window.page.onLoadFinished(() => {
      if (this.#state.zoomLevel !== 0) window.page.setZoomLevel(this.#state.zoomLevel);
    });
    window.onClose(() => this.flushSync());
  }

  /** Keeps numbers that hardly differ. Otherwise, the window would grow a little at each start. */
  #withoutRounding(bounds: Bounds): Bounds {
    const keep = (now: number, saved = now) => (Math.abs(now - saved) <= ROUNDING ? saved : now);
    const { x, y, width, height } = this.#state;
    return {
      x: keep(bounds.x, x),
      y: keep(bounds.y, y),
      width: keep(bounds.width, width),
      height: keep(bounds.height, height),
    };
  }

  #change(changes: Partial<WindowState>): void {
    this.#state = { ...this.#state, ...changes };
    clearTimeout(this.#saveTimer);
    this.#saveTimer = setTimeout(() => this.flushSync(), SAVE_DELAY_MS);
    this.#saveTimer.unref();
  }

  flushSync(): void {
    clearTimeout(this.#saveTimer);
    try {
      writeTextAtomic(this.#path, JSON.stringify(this.#state, null, 2));
    } catch (error) {
      console.warn('[window-state] failed to save window state', error);
    }
  }
}

function longest(areas: readonly Bounds[], side: 'width' | 'height'): number {
  return Math.max(0, ...areas.map((area) => area[side]));
}

function isInside(area: Bounds, x: number, y: number): boolean {
  return (
    x >= area.x - OUTSIDE_MARGIN &&
    x + VISIBLE_PART <= area.x + area.width &&
    y >= area.y - OUTSIDE_MARGIN &&
    y + VISIBLE_PART <= area.y + area.height
  );
}

function covers({ width, height }: Bounds, area: Bounds): boolean {
  return width >= area.width && height >= area.height;
}

/** Returns the saved state, or the defaults of a first start if the file cannot be read. */
function readWindowState(path: string): WindowState {
  const { width, height, x, y, isMaximized, zoomLevel } = readJsonObject(path) ?? {};
  return {
    width: isFiniteNumber(width) && width >= MIN_WINDOW_WIDTH ? width : DEFAULT_WINDOW_WIDTH,
    height: isFiniteNumber(height) && height >= MIN_WINDOW_HEIGHT ? height : DEFAULT_WINDOW_HEIGHT,
    ...(isFiniteNumber(x) ? { x } : {}),
    ...(isFiniteNumber(y) ? { y } : {}),
    isMaximized: isMaximized === true,
    zoomLevel: isFiniteNumber(zoomLevel) ? zoomLevel : 0,
  };
}
