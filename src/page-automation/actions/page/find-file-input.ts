/**
 * Returns the file field that the element is, labels or contains. For a button that submits its
 * form, returns the field beside it if there is exactly one: a click would send the form without
 * the file.
 */
export function findFileInput(this: Element): Element | null {
  const FILES = 'input[type=file i]';
  const { control }: Partial<HTMLLabelElement> = this;
  const own = [this, control].find((element) => element?.matches(FILES));
  const found = own ?? this.querySelector(FILES);
  const { type, form }: Partial<HTMLButtonElement> = this;
  const submits = form && this.matches('button, input') && /^(submit|image)$/.test(String(type));
  if (found || !submits) return found;
  const [beside, ...others] = this.parentElement?.querySelectorAll(FILES) ?? [];
  return others.length === 0 ? (beside ?? null) : null;
}
