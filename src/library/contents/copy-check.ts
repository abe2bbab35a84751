import { lstat, utimes } from 'node:fs/promises';
import { hasContentHash } from '../../common/sha256.ts';
import type { FileVersion } from '../contracts.ts';

/**
 * Tells whether a copy holds what it should. Reading all of a large one takes seconds, so it is read
 * again only when the file has changed since.
 */
export function createCopyCheck() {
  /** By path, the state in which the content was right. */
  const known = new Map<string, string>();

  /** A copy's time of change is its last use. */
  async function use(path: string): Promise<string | undefined> {
    const now = new Date();
    await utimes(path, now, now).catch(() => undefined);
    return (await stateOf(path))?.mark;
  }

  return {
    async isWhole(path: string, { byteSize, sha256 }: FileVersion): Promise<boolean> {
      const found = await stateOf(path);
      if (found?.size !== byteSize) return false;
      // Taken before the content is read: what changes meanwhile is noticed next time.
      const mark = await use(path);
      if (known.get(path) !== found.mark && !(await hasContentHash(path, sha256))) return false;
      if (mark) known.set(path, mark);
      return true;
    },
    /** For a copy that was checked before it got its place. */
    async accept(path: string): Promise<void> {
      const mark = await use(path);
      if (mark) known.set(path, mark);
    },
  };
}

/** Of a file alone. Nobody changes one without changing the mark. */
async function stateOf(path: string) {
  const stats = await lstat(path, { bigint: true }).catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const { size, ino, ctimeNs } = stats;
  return { size: Number(size), mark: `${size} ${ino} ${ctimeNs}` };
}
