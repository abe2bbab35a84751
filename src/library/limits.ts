import type { MyFilesUsage } from './records.ts';

/** The largest file that the agent moves, and that a space takes whose server names no other size. */
export const DEFAULT_MAX_FILE_BYTES = 100 * 1024 * 1024;
/** What a page gets of one file at once. */
const MAX_LIBRARY_READ_BYTES = 100 * 1024 * 1024;

export function maxFileBytesOf(usage: MyFilesUsage | undefined): number {
  return usage?.maxFileBytes || DEFAULT_MAX_FILE_BYTES;
}

/** How much a page wants of a file at most. Throws what the page is then told. */
export function parseReadLimit(value: unknown): number {
  const limit = Number.isInteger(value) ? Number(value) : 0;
  if (limit >= 1 && limit <= MAX_LIBRARY_READ_BYTES) return limit;
  throw new Error(`maxBytes must be an integer between 1 and ${MAX_LIBRARY_READ_BYTES}.`);
}
