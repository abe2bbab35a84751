/** Returns the file field that the element is, labels or contains. */
export function findFileInput(this: Element): Element | null {
  const FILES = 'input[type=file i]';
  const { control }: Partial<HTMLLabelElement> = this;
  const own = [this, control].find((element) => element?.matches(FILES));
  return own ?? this.querySelector(FILES);
}
