import type { StatsFs } from 'node:fs';
import { statfs } from 'node:fs/promises';

/** Space to leave free when the app copies or downloads files on its own. The harness needs it. */
export const FREE_SPACE_MARGIN_BYTES = 256 * 1024 * 1024;

export interface DiskSpace {
  readonly requiredBytes: number;
  readonly availableBytes: number;
}

/** Returns the free space on the disk that contains the path. */
export async function freeBytesAt(path: string): Promise<number> {
  return freeBytesOf(await statfs(path));
}

/** Some network disks don't report their size. They count as having enough space. */
export function freeBytesOf({ blocks, bavail, bsize }: StatsFs): number {
  return blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY;
}
