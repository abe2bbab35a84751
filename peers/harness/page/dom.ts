/** The one element that the selector names; the page's own markup has it. */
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

/** People click twice, and again while nothing has happened yet. They mean it once. */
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
