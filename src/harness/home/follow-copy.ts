import { constants, type Stats } from 'node:fs';
import { copyFile, mkdir, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../common/errors.ts';
import { isWithin, unlessMissing } from '../../common/files.ts';

export interface FollowCopyOptions {
  readonly signal?: AbortSignal | undefined;
  /** Told of everything that the copy does without. */
  readonly onSkipped: (source: string, reason: string) => void;
}

/**
 * Copies a file, or a folder with all that is in it, and in place of each link what that leads to.
 * Links back to a folder around them would have no end.
 *
 * @param around The real paths of the folders that the source stands in, as far as they matter.
 */
export async function copyFollowingLinks(
  source: string,
  destination: string,
  around: readonly string[],
  options: FollowCopyOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  const details = await statThroughLinks(source);
  if (!details) {
    options.onSkipped(source, 'there is nothing behind it');
  } else if (details.isFile()) {
    // The web version may still run, and clear away what it wrote a moment ago.
    await unlessMissing(copyFile(source, destination, constants.COPYFILE_FICLONE));
  } else if (!details.isDirectory()) {
    options.onSkipped(source, 'it is neither a file nor a folder');
  } else {
    const folder = await realpath(source);
    if (around.some((outer) => isWithin(folder, outer))) {
      options.onSkipped(source, 'it leads back to a folder around it');
      return;
    }
    await mkdir(destination, { recursive: true, mode: 0o700 });
    for (const name of await readdir(source)) {
      const inside = [...around, folder];
      await copyFollowingLinks(join(source, name), join(destination, name), inside, options);
    }
  }
}

/** Nothing also for a link in a circle, and for what went while others were copied. */
async function statThroughLinks(path: string): Promise<Stats | undefined> {
  try {
    return await stat(path);
  } catch (error) {
    if (['ENOENT', 'ELOOP'].includes(errorCode(error) ?? '')) return undefined;
    throw error;
  }
}
