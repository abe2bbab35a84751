/** A plain object: neither null nor an array. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** One of a fixed list of texts. */
export function isOneOf<Text extends string>(list: readonly Text[], value: unknown): value is Text {
  return list.some((entry) => entry === value);
}
