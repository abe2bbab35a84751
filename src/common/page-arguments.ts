/** As many characters as a page may send where no other bound is named. */
export const MAX_ARGUMENT_LENGTH = 512;

/** A page's argument that has to be a text with something in it. Throws what the page is then told. */
export function requiredText(value: unknown, label: string, longest = MAX_ARGUMENT_LENGTH): string {
  if (typeof value === 'string' && value !== '' && value.length <= longest) return value;
  throw new Error(`${label} is required.`);
}

export function requiredId(value: unknown, label: string): string {
  return requiredText(value, label);
}
