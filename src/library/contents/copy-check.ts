import { lstat, utimes } from 'node:fs/promises';
import { hasContentHash } from '../../common/sha256.ts';
import type { FileVersion } from '../contracts.ts';

/**
 * Checks whether a copy has the expected content. Reading a large file takes seconds, so it is only read
 * again if it has changed since the last check.
 */
export function createCopyCheck() {
  /** The mark of each copy after its last successful check, by path. */
  const checked = new Map<string, string>();

  /** Sets the modification time, which stands for the last use. Returns the new mark. */
  async function markAsUsed(path: string): Promise<string | undefined> {
    const now = new Date();
    await utimes(path, now, now).catch(() => undefined);
    return (await stateOf(path))?.mark;
  }

  return {
    async isWhole(path: string, { byteSize, sha256 }: FileVersion): Promise<boolean> {
      const found = await stateOf(path);
      if (found?.size !== byteSize) return false;
      // Taken before reading, so that a change in the meantime is detected at the next check.
      const mark = await markAsUsed(path);
      if (checked.get(path) !== found.mark && !(await hasContentHash(path, sha256))) return false;
      if (mark) checked.set(path, mark);
      return true;
    },
    /** Call for a copy that was checked before it was renamed. */
    async accept(path: string): Promise<void> {
      const mark = await markAsUsed(path);
      if (mark) checked.set(path, mark);
    },
  };
}

/** Returns the size of a file, and a mark that differs after each change. */
async function stateOf(path: string) {
  const stats = await lstat(path, { bigint: true }).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const { size, ino, ctimeNs } = stats;
  return { size: Number(size), mark: `${size} ${ino} ${ctimeNs}` };
}
