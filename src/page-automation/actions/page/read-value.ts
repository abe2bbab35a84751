/** Returns the start of what an element holds, or undefined if only the page's own script knows its text. */
export function readValue(
  this: HTMLElement & { readonly editContext?: object | null },
): string | undefined {
  if (this.editContext) return undefined;
  const { value }: Partial<HTMLInputElement> = this;
  // biome-ignore lint/performance/useDomNodeTextContent: textContent would join the lines of an editor.
  const text = this.matches('input, textarea') ? value : this.innerText.trim();
  return text?.slice(0, 1000);
}
