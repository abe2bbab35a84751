import type { StatsFs } from 'node:fs';
import { statfs } from 'node:fs/promises';

/** Stays free beside whatever the app copies or fetches by itself, so that the harness can still work. */
export const FREE_SPACE_MARGIN_BYTES = 256 * 1024 * 1024;

export interface DiskSpace {
  readonly requiredBytes: number;
  readonly availableBytes: number;
}

/** Of the disk on which the path lies. */
export async function freeBytesAt(path: string): Promise<number> {
  return freeBytesOf(await statfs(path));
}

/** Some disks on a network don't tell their size: those have room. */
export function freeBytesOf({ blocks, bavail, bsize }: StatsFs): number {
  return blocks > 0 ? bavail * bsize : Number.POSITIVE_INFINITY;
}
