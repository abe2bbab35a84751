/**
 * Returns whether an element is visible after typing, and what it holds if that lacks the typed text.
 * `isSplit` is true if an editor has put further lines into new paragraphs beside this one.
 */
export function typingResult(
  this: HTMLElement &
    Partial<Pick<HTMLInputElement, 'value'>> & { readonly editContext?: object | null },
  text: string,
) {
  const { width, height } = this.getBoundingClientRect();
  const isVisible =
    width > 1 &&
    height > 1 &&
    this.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  // Only the page's own script knows what these hold.
  if (this.editContext || this.matches('iframe, frame')) return { isVisible };
  const isField = this.matches('input, textarea');
  // biome-ignore lint/performance/useDomNodeTextContent: innerText has the lines that the user sees.
  const read = (element: HTMLElement) => (isField ? (this.value ?? '') : element.innerText.trim());
  // Fields for one line drop line breaks. Editors may add empty lines, and show capitals.
  const compact = (given: string) =>
    isField
      ? given.replace(/\s+/g, '')
      : given
          .trim()
          .toLowerCase()
          .replace(/\s+/g, (space) => (space.includes('\n') ? '\n' : ''));
  const holdsText = (element: HTMLElement) => compact(read(element)).includes(compact(text));

  if (holdsText(this)) return { isVisible };
  let editor: HTMLElement = this;
  while (editor.parentElement?.isContentEditable) editor = editor.parentElement;
  if (text.includes('\n') && holdsText(editor)) return { isVisible, isSplit: true };
  return { isVisible, held: read(this).slice(0, 1000) };
}
