import { constants, lstatSync } from 'node:fs';
import { copyFile, mkdir, readdir, readlink, stat, symlink } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { errorCode } from '../../common/errors.ts';
import { exists } from '../../common/files.ts';
import { during } from './backup-error.ts';

/** What a backup holds of a home. Paths are relative to it, a folder's before those in it. */
export interface CopyPlan {
  readonly folders: readonly string[];
  readonly files: readonly string[];
  readonly links: readonly string[];
  /** The size of all files. */
  readonly bytes: number;
  readonly omitted: readonly string[];
}

/** A link that the system does not let us make. */
export interface UnrecreatedLink {
  readonly path: string;
  readonly target: string;
}

export type CopyFile = (source: string, destination: string) => Promise<void>;

/** The disk has time for that many: for each small file the system is mostly asked, not read. */
const COPIES_AT_ONCE = 16;

/** After that many sizes the app does whatever else has come up. */
const FILES_AT_ONCE = 200;

/** Packages can be installed again, and a cache fills by itself. */
function isOmitted(path: string, name: string): boolean {
  return name === 'node_modules' || path === 'cache';
}

export async function planCopy(home: string): Promise<CopyPlan> {
  const folders: string[] = [];
  const files: string[] = [];
  const links: string[] = [];
  const omitted: string[] = [];
  let bytes = 0;

  async function plan(folder: string): Promise<void> {
    for (const entry of await readdir(join(home, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) {
        links.push(path);
      } else if (entry.isFile()) {
        // Waiting for each answer would take longer than all of them do.
        const details = lstatSync(join(home, path), { throwIfNoEntry: false });
        if (!details) continue;
        files.push(path);
        bytes += details.size;
        if (files.length % FILES_AT_ONCE === 0) await setImmediate();
      } else if (entry.isDirectory() && isOmitted(path, entry.name)) {
        omitted.push(path);
      } else if (entry.isDirectory()) {
        folders.push(path);
        await plan(path);
      }
    }
  }

  await plan('');
  return { folders, files, links, bytes, omitted };
}

/**
 * Copies into a folder that is there and empty. Rejects with the first failure, once no copy is
 * under way any more. Answers the links that Windows refused.
 */
export async function copyTree(options: {
  readonly home: string;
  readonly target: string;
  readonly plan: CopyPlan;
  readonly copyFile: CopyFile;
  readonly platform: NodeJS.Platform;
  /** Fired when nobody waits for the copy any more. */
  readonly signal: AbortSignal;
}): Promise<readonly UnrecreatedLink[]> {
  const { home, target, plan, platform, signal } = options;
  const unrecreated: UnrecreatedLink[] = [];

  function copyEntry(path: string, copy: CopyFile): Promise<void> {
    const source = join(home, path);
    const step = async () => {
      signal.throwIfAborted();
      try {
        await copy(source, join(target, path));
      } catch (error) {
        // What has left the home meanwhile is not missed.
        if (errorCode(error) !== 'ENOENT' || (await exists(source))) throw error;
      }
    };
    return during('copy', step, (message) => `${path}: ${message}`);
  }

  for (const path of plan.folders) {
    await copyEntry(path, async (_, destination) => void (await mkdir(destination, 0o700)));
  }
  for (const path of plan.links) {
    await copyEntry(path, async (source, destination) => {
      const text = await copyLink(source, destination, platform);
      if (text !== undefined) unrecreated.push({ path, target: text });
    });
  }
  await inParallel(plan.files, (path) => copyEntry(path, options.copyFile));
  return unrecreated;
}

/** Where the file system can, the copy shares its blocks with the original. */
export function cloneFile(source: string, destination: string): Promise<void> {
  return copyFile(source, destination, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
}

/** Answers where the link leads when the system refuses to make it. */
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
    // A junction needs no rights, but leads to folders alone, and by their whole path.
    if (toFolder) await symlink(resolve(dirname(source), target), destination, 'junction');
    else await symlink(target, destination, 'file');
    return undefined;
  } catch (error) {
    if (!['EPERM', 'EACCES'].includes(errorCode(error) ?? '')) throw error;
    return target;
  }
}

async function inParallel<Item>(
  items: readonly Item[],
  act: (item: Item) => Promise<void>,
): Promise<void> {
  const rest = items.values();
  const failures: unknown[] = [];
  const lane = async () => {
    for (const item of rest) {
      if (failures.length > 0) return;
      await act(item).catch((error) => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: COPIES_AT_ONCE }, lane));
  if (failures.length > 0) throw failures[0];
}
