/**
 * Until `end` is called, no form in the tree of this element is submitted. `end` returns true if one
 * would have been, or if only an invalid field was in the way.
 */
export function preventSubmission(this: Element) {
  const TIMEOUT_MS = 20_000;
  const root = this.getRootNode();
  // The event stays inside its component. In a document, it reaches the window first.
  const target = 'host' in root ? root : (this.ownerDocument.defaultView ?? root);
  const types = ['submit', 'invalid'];
  let submits = false;
  const prevent = (event: Event) => {
    submits = true;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of types) target.addEventListener(type, prevent, true);
  const end = (): boolean => {
    clearTimeout(deadline);
    for (const type of types) target.removeEventListener(type, prevent, true);
    return submits;
  };
  // If the app loses the connection, the user must still be able to submit the form.
  const deadline = setTimeout(end, TIMEOUT_MS);
  return { end };
}
