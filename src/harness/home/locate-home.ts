import { constants } from 'node:fs';
import { access, lstat, realpath, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { unlessMissing } from '../../common/files.ts';

/**
 * Where the home lies, for whoever copies or replaces it: a person may have moved it to a larger disk
 * and left a link, and the copies belong on that disk too. The link's own place when nothing can stand
 * beside what it leads to.
 */
export async function locateHome(home: string): Promise<string> {
  const isLink = (await unlessMissing(lstat(home)))?.isSymbolicLink();
  const target = isLink && (await unlessMissing(realpath(home)));
  return target && (await canStandBeside(target)) ? target : home;
}

/** The root of a disk has another disk around it, and not every folder lets a person in. */
async function canStandBeside(path: string): Promise<boolean> {
  const around = dirname(path);
  const [inside, outside] = await Promise.all([stat(path), stat(around)]);
  if (inside.dev !== outside.dev) return false;
  return access(around, constants.W_OK).then(
    () => true,
    () => false,
  );
}
