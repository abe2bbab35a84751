/** A plain object: neither null nor an array. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** One of a fixed list of texts. */
export function isOneOf<Text extends string>(list: readonly Text[], value: unknown): value is Text {
  return list.some((entry) => entry === value);
}

/** What a text holds as JSON; nothing when it is none. */
export function parseJson(text: string): { readonly value: unknown } | undefined {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}

/** The JSON object that a text holds; null for anything else. */
export function parseJsonObject(text: string): Record<string, unknown> | null {
  const value = parseJson(text)?.value;
  return isRecord(value) ? value : null;
}

/** As JSON for a file that a person may open. */
export function serialize(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** The value when it is a text of at least one character; blanks count. */
export function nonEmptyText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
