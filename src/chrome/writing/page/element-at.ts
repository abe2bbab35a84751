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
      const start = frame.getBoundingClientRect();
      x -= start.x + frame.clientLeft;
      y -= start.y + frame.clientTop;
    }
    const inner = (framed ?? frame?.shadowRoot)?.elementFromPoint(x, y);
    if (!inner || inner === found) return found;
    found = inner;
  }
}
