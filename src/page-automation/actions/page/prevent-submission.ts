/** Until `end` is called, no form in the tree of this element is submitted. */
export function preventSubmission(this: Element) {
  const TIMEOUT_MS = 20_000;
  const root = this.getRootNode();
  // The event stays inside its component. In a document, it reaches the window first.
  const target = 'host' in root ? root : (this.ownerDocument.defaultView ?? root);
  const prevent = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  target.addEventListener('submit', prevent, true);
  const end = (): void => {
    clearTimeout(deadline);
    target.removeEventListener('submit', prevent, true);
  };
  // If the app loses the connection, the user must still be able to submit the form.
  const deadline = setTimeout(end, TIMEOUT_MS);
  return { end };
}
