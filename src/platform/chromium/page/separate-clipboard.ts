/** Limit in characters. */
const TEXT_LIMIT = 1_000_000;

/**
 * Gives the agent a clipboard of its own while it works with the page, so that the page can neither
 * change nor read the user's clipboard. Call before any script of the page. Returns a function that
 * starts and stops this.
 */
export function separateClipboard(report: (copied: string) => void) {
  let isSeparate = false;
  let copied = '';

  /** Replaces the event by one with other data. Returns true if the page has handled it. */
  function replaceEvent(event: ClipboardEvent, clipboardData: DataTransfer): boolean {
    event.preventDefault();
    event.stopImmediatePropagation();
    const options = { bubbles: true, cancelable: true, composed: true };
    const own = new ClipboardEvent(event.type, { ...options, clipboardData });
    return event.composedPath()[0]?.dispatchEvent(own) === false;
  }

  function copy(event: ClipboardEvent): void {
    if (!isSeparate || !event.isTrusted) return;
    const data = new DataTransfer();
    const isHandled = replaceEvent(event, data);
    const text = isHandled ? data.getData('text/plain') : selectedText();
    if (!isHandled && event.type === 'cut') document.execCommand('delete');
    if (text === '') return;
    copied = text.slice(0, TEXT_LIMIT);
    report(copied);
  }

  function paste(event: ClipboardEvent): void {
    if (!isSeparate || !event.isTrusted) return;
    const data = new DataTransfer();
    data.setData('text/plain', copied);
    if (!replaceEvent(event, data) && copied !== '')
      document.execCommand('insertText', false, copied);
  }

  addEventListener('copy', copy, { capture: true });
  addEventListener('cut', copy, { capture: true });
  addEventListener('paste', paste, { capture: true });

  /** `text` is what the agent has copied in other documents. */
  return (separate: boolean, text: string): void => {
    isSeparate = separate;
    copied = text;
  };
}

function selectedText(): string {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  const { value, selectionStart, selectionEnd }: Partial<HTMLInputElement> = focused ?? {};
  if (value === undefined || typeof selectionStart !== 'number')
    return String(getSelection() ?? '');
  const isSecret = focused?.matches('[type=password i]');
  return isSecret ? '' : value.slice(selectionStart, selectionEnd ?? undefined);
}
