/** Returns whether an element is visible after typing, and what it holds if that lacks the typed text. */
export function typingResult(
  this: HTMLElement & { readonly editContext?: object | null },
  text: string,
) {
  const { width, height } = this.getBoundingClientRect();
  const isVisible =
    width > 1 &&
    height > 1 &&
    this.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  // Only the page's own script knows what these hold.
  if (this.editContext || this.matches('iframe, frame')) return { isVisible };
  const { value = this.textContent ?? '' }: Partial<HTMLInputElement> = this;
  // Line breaks become elements in editors, and are dropped in fields for one line.
  const withoutSpace = (given: string) => given.replace(/\s+/g, '');
  const hasText = withoutSpace(value).includes(withoutSpace(text));
  return { isVisible, ...(!hasText && { held: value.slice(0, 1000) }) };
}
