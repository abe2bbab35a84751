import type { Stats } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCodeOrUnknown } from '../../../common/errors.ts';
import { isWithin } from '../../../common/files.ts';
import type { CopyPlan, PlannedFile } from '../copy-tree.ts';

export interface FollowOptions {
  /**
   * Real paths of folders. Links that lead back to one of them are skipped, because they have no
   * end.
   */
  readonly ancestors: readonly string[];
  /** Called for each path that is left out because there is nothing to copy. */
  readonly onSkipped: (path: string, reason: string) => void;
  /** Called for each path that is left out because it cannot be read. */
  readonly onUnreadable: (path: string, error: unknown) => void;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Plans the copy of a file, or of a folder with its contents. Links are replaced by what they lead
 * to.
 */
export async function planFollowingLinks(
  home: string,
  path: string,
  { ancestors, onSkipped, onUnreadable, signal }: FollowOptions,
): Promise<CopyPlan> {
  const folders: string[] = [];
  const files: PlannedFile[] = [];

  async function plan(path: string, ancestors: readonly string[]): Promise<void> {
    signal?.throwIfAborted();
    const source = join(home, path);
    const details = await statThroughLinks(source);
    if (!details) return onSkipped(path, 'there is nothing behind it');
    if (details.isFile()) return void files.push({ path, size: details.size });
    if (!details.isDirectory()) {
      return onSkipped(path, 'it is neither a file nor a folder');
    }
    const folder = await realpath(source);
    if (ancestors.some((outer) => isWithin(folder, outer))) {
      return onSkipped(path, 'it leads back to a folder around it');
    }
    const names = await readdir(source);
    folders.push(path);
    for (const name of names) await planReadable(join(path, name), [...ancestors, folder]);
  }

  async function planReadable(path: string, ancestors: readonly string[]): Promise<void> {
    try {
      await plan(path, ancestors);
    } catch (error) {
      signal?.throwIfAborted();
      onUnreadable(path, error);
    }
  }

  await planReadable(path, ancestors);
  const bytes = files.reduce((sum, { size }) => sum + size, 0);
  return { folders, files, links: [], omitted: [], bytes };
}

/** Returns undefined if the file is missing, or if its links form a circle. */
async function statThroughLinks(path: string): Promise<Stats | undefined> {
  try {
    return await stat(path);
  } catch (error) {
    if (['ENOENT', 'ELOOP'].includes(errorCodeOrUnknown(error))) return undefined;
    throw error;
  }
}
