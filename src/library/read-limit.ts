/** What a page gets of one file at once. */
const MAX_LIBRARY_READ_BYTES = 100 * 1024 * 1024;

/** How much a page wants of a file at most. Throws what the page is then told. */
export function readLimitOf(value: unknown): number {
  const limit = Number.isInteger(value) ? Number(value) : 0;
  if (limit >= 1 && limit <= MAX_LIBRARY_READ_BYTES) return limit;
  throw new Error(`maxBytes must be an integer between 1 and ${MAX_LIBRARY_READ_BYTES}.`);
}
