import { type ActionContext, sendCommand } from './page-host.ts';

/** Scroll position and size of the visible part of a page, in CSS pixels. */
export interface PagePosition {
  /** Negative on a right-to-left page. */
  readonly scrollX: number;
  readonly scrollY: number;
  /** Distance from the left edge of the page to the visible part. */
  readonly left: number;
  readonly scrollHeight: number;
  readonly viewportWidth: number;
  readonly viewportHeight: number;
  /** Window pixels per CSS pixel. Changes when the user zooms the page. */
  readonly zoom: number;
}

/**
 * Returns the position as known by the browser, because a page can change the numbers in its own
 * window.
 */
export async function position(context: ActionContext): Promise<PagePosition> {
  const metrics = await sendCommand(context, 'Page.getLayoutMetrics');
  const { pageX: left, pageY, clientWidth, clientHeight } = metrics.cssLayoutViewport;
  const { pageX, offsetX, zoom = 1 } = metrics.cssVisualViewport;
  return {
    scrollX: Math.round(pageX - offsetX),
    scrollY: Math.round(pageY),
    left: Math.round(left),
    scrollHeight: Math.round(metrics.cssContentSize.height),
    viewportWidth: clientWidth,
    viewportHeight: clientHeight,
    zoom,
  };
}
