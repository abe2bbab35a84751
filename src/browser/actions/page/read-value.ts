/** The beginning of what the element holds: nobody is told more. */
export function readValue(this: Element): string | undefined {
  const { value }: Partial<HTMLInputElement> = this;
  const text = this.matches('input, textarea') ? value : this.textContent;
  return text?.slice(0, 1000);
}
