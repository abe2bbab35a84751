/**
 * Returns the file field that the element is, labels or contains. If it contains several, returns
 * their number, or null for a button, because only a click shows which one it uses.
 */
export function findFileInput(this: Element): Element | number | null {
  const FILES = 'input[type=file i]';
  const { control }: Partial<HTMLLabelElement> = this;
  const own = [this, control].find((element) => element?.matches(FILES));
  if (own) return own;
  const inside = [...this.querySelectorAll<HTMLInputElement>(FILES)];
  // Many upload areas have a second field for folders.
  const [field, ...others] = inside.filter((each) => inside.length === 1 || !each.webkitdirectory);
  if (others.length === 0) return field ?? null;
  return this.matches('a, button, label, [role=button]') ? null : inside.length;
}
