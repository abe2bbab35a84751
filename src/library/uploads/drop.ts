import type { Dirent } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import { normalizedBaseName } from '../../common/file-names.ts';
import { isWithin } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import type { MyFilesClient, MyFilesService } from '../contracts.ts';
import type { UploadQueuedAnswer } from '../records.ts';
import { createOwnerCheck } from '../spaces/owner.ts';
import type { MyFilesUploadQueue } from './queue.ts';

export interface DropOptions {
  readonly client: Pick<MyFilesClient, 'owner'>;
  readonly createFolder: MyFilesService['createFolder'];
  readonly queue: Pick<MyFilesUploadQueue, 'add' | 'reject'>;
  readonly log: Log;
}

/** In the folders of one drop. */
const MAX_DROP_FILES = 1000;
/** The dropped folder itself is the first level. */
export const MAX_DROP_DEPTH = 32;
/** What systems and tools leave in folders. */
const IGNORED = ['.DS_Store', 'Thumbs.db', 'desktop.ini', 'node_modules'];

const byName = new Intl.Collator().compare;

/** Makes dropped folders anew in the space with what lies in them, and takes the files beside them. */
export async function queueDropped(
  paths: readonly string[],
  parentId: string | null,
  { client, createFolder, queue, log }: DropOptions,
): Promise<UploadQueuedAnswer> {
  const isWanted = createOwnerCheck(client);
  let queued = 0;
  let skipped = 0;
  let capped = false;

  async function walk(
    folder: string,
    root: string,
    parentId: string | null,
    level: number,
  ): Promise<void> {
    const name = normalizedBaseName(folder);
    if (level > MAX_DROP_DEPTH) return queue.reject([name], parentId, 'too-many-files');
    const made = await createFolder(parentId, name);
    if (!isWanted()) return;
    if (made.kind !== 'ok') return queue.reject([name], parentId, made.kind);

    const content = await readFolder(folder, root).catch((error: unknown) => {
      log(`[library] team-space drop: a folder could not be read (${errorClassOf(error)})`);
    });
    if (!isWanted()) return;
    if (!content) return queue.reject([name], parentId, 'read-failed');
    const { id } = made.value;
    const files = content.files.slice(0, MAX_DROP_FILES - queued);
    capped ||= files.length < content.files.length;
    queued += queue.add(files, id);
    skipped += content.skipped;
    queue.reject(content.outside, id, 'not-a-file');
    for (const inner of content.folders) {
      if (!capped) await walk(inner, root, id, level + 1);
    }
    if (capped && isWanted()) queue.reject([name], id, 'too-many-files');
  }

  const loose: string[] = [];
  for (const path of paths) {
    const isFolder = (await lstat(path).catch(() => undefined))?.isDirectory();
    if (!isWanted()) break;
    if (isFolder) await walk(path, path, parentId, 1);
    else loose.push(path);
  }
  if (isWanted()) queued += queue.add(loose, parentId);
  return { queued, ...(skipped > 0 && { skipped }) };
}

async function readFolder(folder: string, root: string) {
  const entries = await readdir(folder, { withFileTypes: true });
  const kept = entries
    .filter(({ name }) => !isSkippedInDrop(name))
    .sort((one, other) => byName(one.name, other.name));
  const pathOf = ({ name }: Dirent) => join(folder, name);
  const outside = new Set<Dirent>();
  for (const entry of kept) {
    if (entry.isSymbolicLink() && (await leadsOut(pathOf(entry), root))) outside.add(entry);
  }
  const inside = kept.filter((entry) => !outside.has(entry));
  return {
    files: inside.filter((entry) => !entry.isDirectory()).map(pathOf),
    folders: inside.filter((entry) => entry.isDirectory()).map(pathOf),
    outside: [...outside].map(({ name }) => name),
    skipped: entries.length - kept.length,
  };
}

export function isSkippedInDrop(name: string): boolean {
  return name.startsWith('.') || IGNORED.includes(name);
}

/** Nobody who drops a folder means to share what it only points to, such as a key in their home. */
async function leadsOut(link: string, root: string): Promise<boolean> {
  try {
    return !isWithin(await realpath(root), await realpath(link));
  } catch {
    return true;
  }
}
