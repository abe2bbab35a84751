import { createReadStream, type Dirent, lstatSync } from 'node:fs';
import { mkdir, readdir, readlink, stat, symlink } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { finished } from 'node:stream/promises';
import { setImmediate } from 'node:timers/promises';
import { errorCode, errorCodeOrUnknown } from '../../common/errors.ts';
import { exists, unlessMissing } from '../../common/files.ts';
import { inParallel } from '../../common/in-parallel.ts';
import { kindOf, stageError } from './backup/backup-error.ts';
import type { CopyFile } from './copy-file.ts';

/**
 * The contents of a copy. Paths are relative to the home, and a folder comes before its contents.
 */
export interface CopyPlan {
  readonly folders: readonly string[];
  readonly files: readonly PlannedFile[];
  readonly links: readonly string[];
  /** Total size of all files. */
  readonly bytes: number;
  readonly omitted: readonly string[];
}

export interface PlannedFile {
  readonly path: string;
  readonly size: number;
}

/** A link that the system did not allow the app to create. */
export interface UnrecreatedLink {
  readonly path: string;
  readonly target: string;
}

/** Number of files after which other events are handled. */
const FILES_PER_TURN = 200;

/** Packages can be installed again, and a cache fills up again. */
function isOmitted(path: string, name: string): boolean {
  return name === 'node_modules' || path === 'cache';
}

export async function planCopy(home: string): Promise<CopyPlan> {
  const folders: string[] = [];
  const files: PlannedFile[] = [];
  const links: string[] = [];
  const omitted: string[] = [];
  let bytes = 0;

  const list = (folder: string) => readdir(join(home, folder), { withFileTypes: true });

  async function plan(folder: string, entries: readonly Dirent[]): Promise<void> {
    for (const entry of entries) {
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) {
        links.push(path);
      } else if (entry.isFile()) {
        // Synchronous, because waiting for each single result would take longer.
        const details = lstatSync(join(home, path), { throwIfNoEntry: false });
        if (!details) continue;
        files.push({ path, size: details.size });
        bytes += details.size;
        if (files.length % FILES_PER_TURN === 0) await setImmediate();
      } else if (entry.isDirectory() && isOmitted(path, entry.name)) {
        omitted.push(path);
      } else if (entry.isDirectory()) {
        // Other programs may delete a folder in the meantime.
        const contents = await unlessMissing(list(path));
        if (!contents) continue;
        folders.push(path);
        await plan(path, contents);
      }
    }
  }

  await plan('', await list(''));
  return { folders, files, links, bytes, omitted };
}

export interface TreeCopy {
  readonly home: string;
  /** An existing, empty folder. */
  readonly target: string;
  readonly plan: CopyPlan;
  readonly copyFile: CopyFile;
  readonly platform: NodeJS.Platform;
  /** Aborts the copy. */
  readonly signal: AbortSignal;
  /**
   * Called for each file that is left out because it cannot be read. If undefined, such a file ends
   * the copy.
   */
  readonly onUnreadable?: (path: string, error: unknown) => void;
}

/**
 * Copies what is planned. Rejects with the first error, after all running copies have ended.
 * Returns the links that Windows refused to create.
 */
export async function copyTree(options: TreeCopy): Promise<readonly UnrecreatedLink[]> {
  const { home, target, plan, platform, signal, copyFile, onUnreadable } = options;
  const unrecreated: UnrecreatedLink[] = [];

  async function copyEntry(
    path: string,
    copy: (source: string, destination: string) => Promise<unknown>,
  ): Promise<void> {
    const source = join(home, path);
    try {
      await copy(source, join(target, path));
    } catch (error) {
      signal.throwIfAborted();
      // The file was deleted from the home in the meantime.
      if (errorCode(error) === 'ENOENT' && !(await exists(source))) return;
      const describe = (message: string) => `${path}: ${message}`;
      if (kindOf(error) === 'no-space' || !(await isUnreadable(source))) {
        throw stageError('copy', error, describe);
      }
      if (!onUnreadable) throw stageError('copy', error, describe, { unreadable: source });
      onUnreadable(path, error);
    }
  }

  for (const path of plan.folders) {
    await copyEntry(path, (_, destination) => mkdir(destination, 0o700));
  }
  for (const path of plan.links) {
    await copyEntry(path, async (source, destination) => {
      const text = await copyLink(source, destination, platform);
      if (text !== undefined) unrecreated.push({ path, target: text });
    });
  }
  await inParallel(plan.files, ({ path, size }) =>
    copyEntry(path, (source, destination) => copyFile(source, destination, { size, signal })),
  );
  return unrecreated;
}

/**
 * Reads the file again, to find out whether it caused the error, or the disk that takes the copy.
 */
async function isUnreadable(file: string): Promise<boolean> {
  try {
    await finished(createReadStream(file).resume());
    return false;
  } catch (error) {
    return errorCode(error) !== 'EISDIR';
  }
}

/** Returns the link's target if the system refuses to create the link. */
async function copyLink(
  source: string,
  destination: string,
  platform: NodeJS.Platform,
): Promise<string | undefined> {
  const target = await readlink(source);
  if (platform !== 'win32') {
    await symlink(target, destination);
    return undefined;
  }
  const toFolder = await stat(source).then(
    (details) => details.isDirectory(),
    () => true,
  );
  try {
    // A junction needs no special rights, but only leads to folders, and needs an absolute path.
    if (toFolder) await symlink(resolve(dirname(source), target), destination, 'junction');
    else await symlink(target, destination, 'file');
    return undefined;
  } catch (error) {
    if (!['EPERM', 'EACCES'].includes(errorCodeOrUnknown(error))) throw error;
    return target;
  }
}
