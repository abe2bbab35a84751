import { statfs } from 'node:fs/promises';

/** Stays free beside every copy of a home, so that the harness can still work. */
export const FREE_SPACE_MARGIN_BYTES = 256 * 1024 * 1024;

export interface DiskSpace {
  readonly requiredBytes: number;
  readonly availableBytes: number;
}

/** Of the disk on which the path lies. */
export async function freeBytesAt(path: string): Promise<number> {
  const { bavail, bsize } = await statfs(path);
  return bavail * bsize;
}
