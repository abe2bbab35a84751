/** Maximum length of a page's text argument, unless a parser sets another limit. */
export const MAX_ARGUMENT_LENGTH = 512;

/** Returns a non-empty text argument. Otherwise throws an error with a message for the page. */
export function requiredText(
  value: unknown,
  label: string,
  maxLength = MAX_ARGUMENT_LENGTH,
): string {
  if (typeof value === 'string' && value !== '' && value.length <= maxLength) return value;
  throw new Error(`${label} is required.`);
}

export function requiredId(value: unknown, label: string): string {
  return requiredText(value, label);
}
