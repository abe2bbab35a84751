import { rmSync } from 'node:fs';
import { chmod, lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeTree } from '../../common/files.ts';
import { sha256Of } from '../../common/sha256.ts';

/** Where files lie that a person only looks at. Nobody else on the computer can. */
export interface TempFolder {
  /** Makes it. Rejects when somebody else has made it first, or led it elsewhere. */
  open(): Promise<string>;
  clear(): Promise<void>;
  clearSync(): void;
}

/** One for each folder of user data. */
export function cloudAttachmentTempDir(
  tempRoot: string,
  userData: string,
  dataDirectory: string,
): string {
  const owner = dataDirectory.replace(/[^a-z\d]+/gi, '-');
  return join(tempRoot, `${owner}-cloud-attachments-${sha256Of(userData).slice(0, 12)}`);
}

export function createTempFolder(path: string): TempFolder {
  /** What comes next must not go with what was there before. */
  let cleared: Promise<void> = Promise.resolve();

  return Object.freeze<TempFolder>({
    async open() {
      await cleared.catch(() => {});
      await mkdir(path, { recursive: true, mode: 0o700 });
      const stats = await lstat(path);
      const isOwn = process.getuid === undefined || stats.uid === process.getuid();
      if (!stats.isDirectory() || !isOwn) throw new Error('The folder is not ours.');
      if (process.getuid && stats.mode & 0o077) await chmod(path, 0o700);
      return path;
    },
    clear() {
      cleared = removeTree(path);
      return cleared;
    },
    clearSync: () => rmSync(path, { recursive: true, force: true }),
  });
}
