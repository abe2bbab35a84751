/**
 * Returns the document in a frame. Returns undefined for frames of other sites, for those that users
 * cannot see, and for all other elements.
 */
export function readableDocument(element: Element): Document | undefined {
  const { contentDocument }: Partial<HTMLIFrameElement> = element;
  if (!contentDocument || !element.checkVisibility({ visibilityProperty: true })) return undefined;
  // Many pages load data into a frame without a size.
  return element.clientWidth && element.clientHeight ? contentDocument : undefined;
}
