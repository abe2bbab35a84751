/** Switches a checkbox or radio button on or off, and returns its new state. */
export function setChecked(this: HTMLInputElement, value: unknown): 'checked' | 'unchecked' {
  const on = [true, 'true', 'on', 1].includes(value as string);
  // Component libraries only react to a click.
  if (this.checked !== on) this.click();
  if (this.checked !== on) {
    this.checked = on;
    for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
  }
  return this.checked ? 'checked' : 'unchecked';
}
