declare global {
  /** Where each element was when the agent's latest picture was taken. The page's own scripts don't see it. */
  var pictured: WeakMap<Element, DOMRect> | undefined;
}

/** Called with each picture that the agent gets, since it points to what it has seen there. */
export function rememberPlaces(): void {
  // Measured in one go: more elements take too long.
  const elements = [...document.querySelectorAll('body *')].slice(0, 20_000);
  globalThis.pictured = new WeakMap(
    elements.map((element) => [element, element.getBoundingClientRect()]),
  );
}
