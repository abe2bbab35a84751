declare global {
  /**
   * Position and size of each element in the latest screenshot. The page's own scripts don't see
   * this variable.
   */
  var elementBoxes: WeakMap<Element, DOMRect> | undefined;
}

/**
 * Remembers where each element is. Call with each screenshot, because the agent clicks at points
 * that it has seen there.
 */
export function rememberElementBoxes(): void {
  // The number is limited, because all elements are measured at once.
  const elements = [...document.querySelectorAll('body *')].slice(0, 20_000);
  globalThis.elementBoxes = new WeakMap(
    elements.map((element) => [element, element.getBoundingClientRect()]),
  );
}
