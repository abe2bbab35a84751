/**
 * Gives an element that takes text the focus, and selects everything in it. Returns "own-text" for
 * a field of an editor that may keep its text elsewhere.
 */
export function selectContent(
  this: HTMLElement &
    Partial<Pick<HTMLInputElement, 'select' | 'value'>> & { readonly editContext?: object | null },
): 'selected' | 'own-text' | 'not-focused' {
  const isField = this.matches('input, textarea');

  /** Returns true if the element has the focus of the whole page. Each frame and component has its own. */
  function hasFocus(element: Element): boolean {
    const root = element.getRootNode() as Document | ShadowRoot;
    if (root.activeElement !== element) return false;
    const around = 'host' in root ? root.host : root.defaultView?.frameElement;
    return around ? hasFocus(around) : true;
  }

  // In editable content, only the outermost editable element takes the focus.
  let editor: HTMLElement = this;
  while (!isField && editor.parentElement?.isContentEditable) editor = editor.parentElement;
  editor.focus();
  if (!hasFocus(editor)) return 'not-focused';

  if (isField) this.select?.();
  // Some code editors copy only a part of their text into a field, which they mark as multi-line.
  // Other invisible fields may belong to a spreadsheet, where these keys would select every cell.
  const mayBePartial = this.value === '' || this.ariaMultiLine === 'true';
  if (this.editContext || (this.matches('textarea') && mayBePartial)) {
    // Such an editor selects its text when it sees these keys. The browser ignores them.
    const isMac = navigator.platform.startsWith('Mac');
    const keys = { key: 'a', code: 'KeyA', keyCode: 65, ctrlKey: !isMac, metaKey: isMac };
    const options = { bubbles: true, cancelable: true, composed: true };
    this.dispatchEvent(new KeyboardEvent('keydown', { ...keys, ...options }));
    return 'own-text';
  }
  if (!isField) this.ownerDocument.getSelection()?.selectAllChildren(this);
  return 'selected';
}
