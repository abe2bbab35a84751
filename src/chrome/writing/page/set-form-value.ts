/** Sets an input that is no select, as a script of the page's own would. Answers what it shows then. */
export function setFormValue(this: HTMLInputElement | HTMLTextAreaElement, value: unknown) {
  const fire = () => {
    for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  };
  if (this instanceof HTMLInputElement && ['checkbox', 'radio'].includes(this.type)) {
    const on = [true, 'true', 'on', 1].includes(value as string);
    // A click is what libraries of components listen to.
    if (this.checked !== on) this.click();
    if (this.checked !== on) {
      this.checked = on;
      fire();
    }
    return this.checked ? 'checked' : 'unchecked';
  }
  const text = String(value);
  this.focus();
  const before = this.value;
  this.value = text;
  // A field for dates or numbers does not take every text, and would lose what it had.
  if (text !== '' && this.value === '') {
    this.value = before;
    return undefined;
  }
  fire();
  return this.value;
}
