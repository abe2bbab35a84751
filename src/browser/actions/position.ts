import type { PageHost, PageTab } from './host.ts';

/** How far a page is scrolled, and how much of it is seen, in its own pixels. */
export interface PagePosition {
  readonly scrollX: number;
  readonly scrollY: number;
  readonly scrollHeight: number;
  readonly viewportWidth: number;
  readonly viewportHeight: number;
}

/** As the browser sees it: a page can put other numbers into its own window. */
export async function position(
  host: PageHost,
  tab: PageTab,
  signal: AbortSignal,
): Promise<PagePosition> {
  const metrics = await host.command(tab, 'Page.getLayoutMetrics', undefined, signal);
  const { pageX, pageY, clientWidth, clientHeight } = Object(metrics.cssLayoutViewport);
  return {
    scrollX: Math.round(pageX),
    scrollY: Math.round(pageY),
    scrollHeight: Math.round(Object(metrics.cssContentSize).height),
    viewportWidth: clientWidth,
    viewportHeight: clientHeight,
  };
}
