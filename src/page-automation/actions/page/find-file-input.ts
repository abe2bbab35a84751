/**
 * Returns the file field that the element is, labels or contains. For a button, returns the field
 * beside it if there is exactly one.
 */
export function findFileInput(this: Element): Element | null {
  const FILES = 'input[type=file i]';
  const { control }: Partial<HTMLLabelElement> = this;
  const own = [this, control].find((element) => element?.matches(FILES));
  const found = own ?? this.querySelector(FILES);
  if (found || !this.matches('button, a, [role=button]')) return found;
  const [beside, ...others] = this.parentElement?.querySelectorAll(FILES) ?? [];
  return others.length === 0 ? (beside ?? null) : null;
}
