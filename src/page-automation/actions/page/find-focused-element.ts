/**
 * Returns the focused element, also inside same-origin frames and open shadow trees. Call it on a
 * closed shadow root to search there.
 */
export function findFocusedElement(this: Window | ShadowRoot): Element | null {
  let focused = ('document' in this ? this.document : this).activeElement;
  for (;;) {
    const frame: Partial<HTMLIFrameElement> | null = focused;
    const inside = focused?.shadowRoot ?? frame?.contentDocument;
    if (!inside?.activeElement) return focused;
    focused = inside.activeElement;
  }
}
