/** The file input that an element is, names as a label, or holds. */
export function findFileInput(this: Element): Element | null {
  const { control }: Partial<HTMLLabelElement> = this;
  const own = [this, control].find((element) => element?.matches('input[type=file i]'));
  return own ?? this.querySelector('input[type=file i]');
}
