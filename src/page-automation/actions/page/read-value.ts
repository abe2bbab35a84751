/** Returns the start of what an element holds, or undefined if only the page's own script knows its text. */
export function readValue(
  this: Element & { readonly editContext?: object | null },
): string | undefined {
  if (this.editContext) return undefined;
  const { value }: Partial<HTMLInputElement> = this;
  const text = this.matches('input, textarea') ? value : this.textContent;
  return text?.slice(0, 1000);
}
