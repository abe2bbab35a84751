/**
 * Sets the value of a field as a script of the page would. Returns the new value, or undefined if the field
 * does not accept the text.
 */
export function setFieldValue(this: HTMLInputElement | HTMLTextAreaElement, text: string) {
  this.focus();
  const before = this.value;
  this.value = text;
  // Fields for dates and numbers turn a text that they don't accept into an empty one.
  if (text !== '' && this.value === '') {
    this.value = before;
    return undefined;
  }
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  return this.value;
}
