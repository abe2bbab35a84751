/**
 * Returns the text that "Copy" would take, also in frames and web components that the page can
 * access.
 */
export function selectedText(): string {
  let focused: (Element & Partial<HTMLInputElement & HTMLIFrameElement>) | null =
    document.activeElement;
  for (;;) {
    const inner = focused?.shadowRoot ?? focused?.contentDocument;
    if (!inner?.activeElement) break;
    focused = inner.activeElement;
  }
  const { value, selectionStart, selectionEnd, ownerDocument = document } = focused ?? {};
  return value !== undefined && typeof selectionStart === 'number'
    ? value.slice(selectionStart, selectionEnd ?? undefined)
    : String(ownerDocument.getSelection() ?? '');
}
