import type { MyFilesUsage } from './records.ts';

/** Size limit for the agent's files, and for uploads if the server sets no other limit. */
export const DEFAULT_MAX_FILE_BYTES = 100 * 1024 * 1024;
/** Limit for what a page can read of one file at once. */
const MAX_LIBRARY_READ_BYTES = 100 * 1024 * 1024;

export function maxFileBytesOf(usage: MyFilesUsage | undefined): number {
  return usage?.maxFileBytes || DEFAULT_MAX_FILE_BYTES;
}

/** Parses the size limit of a page's read request. Throws an error for the page if it is invalid. */
export function parseReadLimit(value: unknown): number {
  const limit = Number.isInteger(value) ? Number(value) : 0;
  if (limit >= 1 && limit <= MAX_LIBRARY_READ_BYTES) return limit;
  throw new Error(`maxBytes must be an integer between 1 and ${MAX_LIBRARY_READ_BYTES}.`);
}
