import { focusedElement, isTextField } from './focused-element.ts';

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
    if (text === '') return;
    if (!isHandled && event.type === 'cut' && focusTakesText()) document.execCommand('delete');
    copied = text.slice(0, TEXT_LIMIT);
    report(copied);
  }

  function paste(event: ClipboardEvent): void {
    if (!isSeparate || !event.isTrusted) return;
    const data = new DataTransfer();
    data.setData('text/plain', copied);
    if (!replaceEvent(event, data) && copied !== '' && focusTakesText())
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

/**
 * Returns true if edits go to the focused element. Otherwise they would go to the caret, which stays
 * in a field when a button takes the focus.
 */
function focusTakesText(): boolean {
  const focused = focusedElement();
  if (!(focused instanceof HTMLElement)) return false;
  // An element that cannot have the focus itself contains the focused one, in a closed shadow tree.
  const isClosedTree = focused.tabIndex < 0 && !focused.matches('body, [tabindex]');
  return isTextField(focused) || isClosedTree;
}

function selectedText(): string {
  const focused = focusedElement();
  const { value, selectionStart, selectionEnd }: Partial<HTMLInputElement> = focused ?? {};
  if (value === undefined || typeof selectionStart !== 'number')
    return String(getSelection() ?? '');
  const isSecret = focused?.matches('[type=password i]');
  return isSecret ? '' : value.slice(selectionStart, selectionEnd ?? undefined);
}
