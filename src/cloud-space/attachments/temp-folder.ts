import { rmSync } from 'node:fs';
import { chmod, lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeTree } from '../../common/files.ts';
import { sha256Of } from '../../common/sha256.ts';

/** Folder for attachments that the user only views. Other accounts cannot read it. */
export interface TempFolder {
  /** Creates the folder. Rejects if the path is a link or belongs to another account. */
  open(): Promise<string>;
  clear(): Promise<void>;
  clearSync(): void;
}

/** Returns a separate path for each user data folder. */
export function cloudAttachmentTempDir(
  tempRoot: string,
  userData: string,
  dataDirectory: string,
): string {
  const owner = dataDirectory.replace(/[^a-z\d]+/gi, '-');
  return join(tempRoot, `${owner}-cloud-attachments-${sha256Of(userData).slice(0, 12)}`);
}

export function createTempFolder(path: string): TempFolder {
  /** The latest deletion. `open` waits for it, because it would also remove new files. */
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
