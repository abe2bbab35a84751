/**
 * Returns the file field that the element is, labels or contains. Returns their number if it
 * contains several.
 */
export function findFileInput(this: Element): Element | number | null {
  const FILES = 'input[type=file i]';
  const { control }: Partial<HTMLLabelElement> = this;
  const own = [this, control].find((element) => element?.matches(FILES));
  if (own) return own;
  const inside = [...this.querySelectorAll<HTMLInputElement>(FILES)];
  // Many upload areas have a second field for folders.
  const [field, ...others] = inside.filter((each) => inside.length === 1 || !each.webkitdirectory);
  return others.length > 0 ? inside.length : (field ?? null);
}
