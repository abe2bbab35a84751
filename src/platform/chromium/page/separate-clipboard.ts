/** More than a person or an agent copies. */
const LONGEST_TEXT = 1_000_000;

/**
 * While a program works with the page, what is copied there stays with the program, and only that is
 * pasted. Neither does the page write to the person's clipboard, nor read what they have copied. Registered
 * before any script of its own.
 */
export function separateClipboard(tell: (copied: string) => void) {
  let separate = false;
  let copied = '';

  /** The page's own handlers get an event of their own, and may answer it. */
  function ask(event: ClipboardEvent, clipboardData: DataTransfer): boolean {
    event.preventDefault();
    event.stopImmediatePropagation();
    const options = { bubbles: true, cancelable: true, composed: true };
    const own = new ClipboardEvent(event.type, { ...options, clipboardData });
    return event.composedPath()[0]?.dispatchEvent(own) === false;
  }

  function copy(event: ClipboardEvent): void {
    if (!separate || !event.isTrusted) return;
    const data = new DataTransfer();
    const answered = ask(event, data);
    const text = answered ? data.getData('text/plain') : selectedText();
    if (!answered && event.type === 'cut') document.execCommand('delete');
    if (text === '') return;
    copied = text.slice(0, LONGEST_TEXT);
    tell(copied);
  }

  function paste(event: ClipboardEvent): void {
    if (!separate || !event.isTrusted) return;
    const data = new DataTransfer();
    data.setData('text/plain', copied);
    if (!ask(event, data) && copied !== '') document.execCommand('insertText', false, copied);
  }

  addEventListener('copy', copy, { capture: true });
  addEventListener('cut', copy, { capture: true });
  addEventListener('paste', paste, { capture: true });

  /** With what the program has copied in other documents. */
  return (isSeparate: boolean, text: string): void => {
    separate = isSeparate;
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
