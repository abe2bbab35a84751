/** Gives an element the focus, and selects what is in it or clears that. */
export function startTyping(
  this: HTMLElement & Partial<Pick<HTMLInputElement, 'readOnly' | 'select'>>,
  isField: boolean,
  clears: boolean,
): 'ready' | 'not-editable' | 'disabled' | 'not-focused' {
  if (!isField && !this.isContentEditable) return 'not-editable';
  if (this.matches(':disabled') || this.readOnly) return 'disabled';

  /** In the page as a whole: each frame and each component has a focus of its own. */
  function hasFocus(element: Element): boolean {
    const root = element.getRootNode() as Document | ShadowRoot;
    if (root.activeElement !== element) return false;
    const around = 'host' in root ? root.host : root.defaultView?.frameElement;
    return around ? hasFocus(around) : true;
  }

  // Of editable content only the editor around it takes the focus.
  let editor: HTMLElement = this;
  while (!isField && editor.parentElement?.isContentEditable) editor = editor.parentElement;
  editor.focus();
  if (!hasFocus(editor)) return 'not-focused';

  if (!isField) {
    this.ownerDocument.getSelection()?.selectAllChildren(this);
    if (clears) this.ownerDocument.execCommand('delete');
  } else if (clears) {
    // Not by the element's own setter: pages put theirs over it, and would miss the change.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(this), 'value')?.set?.call(this, '');
    for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  } else this.select?.();
  return 'ready';
}
