declare global {
  /**
   * Position and size of each element in the latest screenshot. The page's own scripts don't see
   * this variable.
   */
  var pictured: WeakMap<Element, DOMRect> | undefined;
}

/**
 * Remembers where each element is. Call with each screenshot, because the agent clicks at points
 * that it has seen there.
 */
export function rememberPlaces(): void {
  // The number is limited, because all elements are measured at once.
  const elements = [...document.querySelectorAll('body *')].slice(0, 20_000);
  globalThis.pictured = new WeakMap(
    elements.map((element) => [element, element.getBoundingClientRect()]),
  );
}
