export function readValue(this: Element): string | null {
  const { value = '' }: Partial<HTMLInputElement> = this;
  return this.matches('input, textarea') ? value : this.textContent;
}
