/**
 * Where a key would go, also inside the page's frames and components as far as the page itself sees. Called
 * on the tree of a component that is closed to the page, it looks there.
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
