import { constants } from 'node:fs';
import { access, lstat, realpath, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { unlessMissing } from '../../common/files.ts';

/**
 * Returns the path next to which copies of the home belong. The user may have moved the home to a
 * larger disk and left a link. Then this is the link's target, unless nothing can be created next
 * to it.
 */
export async function locateHome(home: string): Promise<string> {
  const isLink = (await unlessMissing(lstat(home)))?.isSymbolicLink();
  const target = isLink && (await unlessMissing(realpath(home)));
  return target && (await canCreateBeside(target)) ? target : home;
}

/** Returns false for the root of a disk, and if the parent folder is not writable. */
async function canCreateBeside(path: string): Promise<boolean> {
  const parent = dirname(path);
  const [folderStats, parentStats] = await Promise.all([stat(path), stat(parent)]);
  if (folderStats.dev !== parentStats.dev) return false;
  return access(parent, constants.W_OK).then(
    () => true,
    () => false,
  );
}
