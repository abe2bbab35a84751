/** What kind of form field the element is, and whether a person could change it. */
export function formKind(this: HTMLElement & Partial<HTMLInputElement>) {
  const type = this.matches('input') ? String(this.type) : '';
  if (this.matches(':disabled')) return 'disabled';
  if (this.matches('select')) return 'select';
  if (type === 'checkbox' || type === 'radio') return 'check';
  const isButton = ['button', 'submit', 'reset', 'file', 'image', 'hidden'].includes(type);
  if (this.matches('textarea, input') && !isButton) {
    return this.readOnly ? 'disabled' : 'text';
  }
  return this.isContentEditable ? 'editor' : 'other';
}
