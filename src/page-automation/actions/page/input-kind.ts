/** Decides, for both browsers, how an element takes input. Nothing else decides which element takes text. */
export function inputKind(
  this: HTMLElement &
    Partial<Pick<HTMLInputElement, 'readOnly' | 'type'>> &
    Partial<Pick<HTMLIFrameElement, 'contentDocument'>> & { readonly editContext?: object | null },
) {
  const type = this.matches('input') ? String(this.type) : '';
  if (this.matches(':disabled')) return 'disabled';
  if (this.matches('select')) return 'select';
  if (this.matches('input, textarea')) {
    if (['checkbox', 'radio'].includes(type)) return 'check';
    if (['button', 'submit', 'reset', 'file', 'image', 'hidden'].includes(type)) return 'none';
    if (this.readOnly) return 'disabled';
    // The browser ignores text that is typed into these.
    if (['date', 'time', 'datetime-local', 'month', 'week'].includes(type)) return 'date';
    return ['range', 'color'].includes(type) ? 'picker' : 'text';
  }
  if (this.editContext) return 'edit-context';
  // A button in editable content does not take the text: that goes to the caret, wherever it is.
  if (this.isContentEditable && !this.matches('button')) return 'content';
  return this.matches('iframe, frame') && !this.contentDocument ? 'foreign-frame' : 'none';
}
