/** Returns the element that the selector names. Throws if the page has none of this kind. */
export function queryElement<Kind extends Element>(
  selector: string,
  kind: new () => Kind,
  root: ParentNode = document,
): Kind {
  const found = root.querySelector(selector);
  if (found instanceof kind) return found;
  throw new Error(`The page has no ${selector}.`);
}

export function createElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const element = Object.assign(document.createElement(name), properties);
  element.append(...children);
  return element;
}

const SVG = 'http://www.w3.org/2000/svg';

/** Returns one of the icons that the page's markup defines. */
export function createIcon(name: string): Element {
  const icon = document.createElementNS(SVG, 'svg');
  const use = document.createElementNS(SVG, 'use');
  icon.ariaHidden = 'true';
  use.setAttribute('href', `#icon-${name}`);
  icon.append(use);
  return icon;
}

/**
 * Returns a click handler that ignores double clicks, and further clicks until `act` has settled.
 */
export function ignoreWhileBusy(act: () => unknown): (event: MouseEvent) => Promise<void> {
  let busy = false;
  return async ({ detail: clicks }) => {
    if (busy || clicks > 1) return;
    busy = true;
    try {
      await act();
    } finally {
      busy = false;
    }
  };
}
