/** The beginning of what the element holds: nobody is told more. */
export function readValue(
  this: Element & { readonly editContext?: object | null },
): string | undefined {
  // The page's own script has the text, and nobody else.
  if (this.editContext) return undefined;
  const { value }: Partial<HTMLInputElement> = this;
  const text = this.matches('input, textarea') ? value : this.textContent;
  return text?.slice(0, 1000);
}
