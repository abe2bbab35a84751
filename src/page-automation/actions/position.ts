import { type ActionContext, sendCommand } from './page-host.ts';

/** How far a page is scrolled, and how much of it is seen, in its own pixels. */
export interface PagePosition {
  /** Below 0 where a page is read from the right. */
  readonly scrollX: number;
  readonly scrollY: number;
  /** How much of the page lies to the left of what is seen. */
  readonly left: number;
  readonly scrollHeight: number;
  readonly viewportWidth: number;
  readonly viewportHeight: number;
  /** How many pixels of the window one of the page takes: a person may have made the page larger. */
  readonly zoom: number;
}

/** As the browser sees it: a page can put other numbers into its own window. */
export async function position(context: ActionContext): Promise<PagePosition> {
  const metrics = await sendCommand(context, 'Page.getLayoutMetrics');
  const { pageX: left, pageY, clientWidth, clientHeight } = Object(metrics.cssLayoutViewport);
  const { pageX, offsetX, zoom } = Object(metrics.cssVisualViewport);
  return {
    scrollX: Math.round(pageX - offsetX),
    scrollY: Math.round(pageY),
    left: Math.round(left),
    scrollHeight: Math.round(Object(metrics.cssContentSize).height),
    viewportWidth: clientWidth,
    viewportHeight: clientHeight,
    zoom,
  };
}
