import type { contentBoxOf as ContentBoxOf } from '../../../page-automation/actions/page/content-box-of.ts';

/** Provided by `pageFunction`. */
declare const contentBoxOf: typeof ContentBoxOf;

/**
 * Returns the element that a click would reach, also in frames and web components that the page can
 * access.
 */
export function elementAt(x: number, y: number): Element | null {
  let found = document.elementFromPoint(x, y);
  for (;;) {
    const frame: (Element & Partial<HTMLIFrameElement>) | null = found;
    const framed = frame?.contentDocument;
    if (frame && framed) {
      const box = contentBoxOf(frame as HTMLElement);
      x = (x - box.x) / box.scale;
      y = (y - box.y) / box.scale;
    }
    const inner = (framed ?? frame?.shadowRoot)?.elementFromPoint(x, y);
    if (!inner || inner === found) return found;
    found = inner;
  }
}
