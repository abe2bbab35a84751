/** Where a key would go, also inside the page's frames and components as far as the page itself sees. */
export function focusedElement(): Element | null {
  let focused = document.activeElement;
  for (;;) {
    const frame: Partial<HTMLIFrameElement> | null = focused;
    const inside = focused?.shadowRoot ?? frame?.contentDocument;
    if (!inside?.activeElement) return focused;
    focused = inside.activeElement;
  }
}
