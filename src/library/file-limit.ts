import type { MyFilesUsage } from './records.ts';

/** The largest file that the agent moves, and that a space takes whose server names no other size. */
export const MAX_FILE_BYTES = 100 * 1024 * 1024;

export function maxFileBytesOf(usage: MyFilesUsage | undefined): number {
  return usage?.maxFileBytes || MAX_FILE_BYTES;
}
