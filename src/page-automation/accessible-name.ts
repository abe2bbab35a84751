import type { Protocol } from 'devtools-protocol';

/** Matches texts with more than the private characters of icon fonts. */
export const READABLE = /[^\s\p{Co}]/u;

/**
 * Returns the name of an element, or else its placeholder or title. The browser passes over these two
 * if the element has an icon, or a label or text that is hidden.
 */
export function accessibleNameOf({ name }: Protocol.Accessibility.AXNode): string {
  const own = textOf(name);
  if (READABLE.test(own)) return own;
  const others = (name?.sources ?? []).map(({ value }) => textOf(value));
  return others.find((text) => READABLE.test(text)) ?? own;
}

/** Returns the name, or else the description. The title of an icon is its description. */
export function nameOrTitleOf(node: Protocol.Accessibility.AXNode): string {
  return accessibleNameOf(node) || textOf(node.description);
}

/** Returns the text with single spaces, or "" if the value is not plain. */
export function textOf(wrapped: Protocol.Accessibility.AXValue | undefined): string {
  const value: unknown = wrapped?.value;
  const isPlain = ['string', 'number', 'boolean'].includes(typeof value);
  return isPlain ? String(value).replace(/\s+/g, ' ').trim() : '';
}
