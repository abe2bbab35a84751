import { statfs } from 'node:fs/promises';

/** Stays free beside whatever the app copies or fetches by itself, so that the harness can still work. */
export const FREE_SPACE_MARGIN_BYTES = 256 * 1024 * 1024;

export interface DiskSpace {
  readonly requiredBytes: number;
  readonly availableBytes: number;
}

/** Of the disk on which the path lies. Some on a network don't tell their size: those have room. */
export async function freeBytesAt(path: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(path);
  return blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY;
}
