/**
 * Gives an element the focus, and selects what is in it, for the text to take its place. Nothing is left
 * to type into a field when the text is empty, or a date, which no browser takes as a text: that is put in
 * here. "unselected" is what an editor keeps elsewhere, and selects by its own keys alone.
 */
export function prepareForTyping(
  this: HTMLElement &
    Partial<Pick<HTMLInputElement, 'readOnly' | 'select' | 'type' | 'value'>> & {
      readonly editContext?: object | null;
    },
  isField: boolean,
  text: string,
): 'ready' | 'unselected' | 'done' | 'not-editable' | 'disabled' | 'not-focused' | 'no-date' {
  const DATES = ['date', 'time', 'datetime-local', 'month', 'week'];
  if (!isField && !this.isContentEditable && !this.editContext) return 'not-editable';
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

  if (this.editContext || (this.matches('textarea') && this.value === '')) return 'unselected';
  if (!isField) {
    this.ownerDocument.getSelection()?.selectAllChildren(this);
    return 'ready';
  }
  if (text !== '' && !DATES.includes(this.type ?? '')) {
    this.select?.();
    return 'ready';
  }
  const before = this.value;
  this.value = text;
  if (text !== '' && this.value === '') {
    this.value = before ?? '';
    return 'no-date';
  }
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return 'done';
}
