import type { Dirent } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import { normalizedBaseName } from '../../common/file-names.ts';
import { isWithin } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import type { MyFilesClient, MyFilesService } from '../contracts.ts';
import type { MyFileNode, MyFilesResult, UploadFailure, UploadQueuedAnswer } from '../records.ts';
import { createOwnerCheck } from '../spaces/owner.ts';
import type { MyFilesUploadQueue } from './queue.ts';

export interface DropOptions {
  readonly client: Pick<MyFilesClient, 'owner'>;
  readonly service: Pick<MyFilesService, 'createFolder' | 'list'>;
  readonly queue: Pick<MyFilesUploadQueue, 'add' | 'reject' | 'rejectFolder'>;
  readonly log: Log;
}

/** Limit for the files in the folders of one drop. Files dropped beside folders don't count. */
const MAX_DROP_FILES = 1000;
/** Limit for nested folders. The dropped folder itself is level 1. */
export const MAX_DROP_DEPTH = 32;
/** Names that operating systems and developer tools create in folders. */
const IGNORED = ['.DS_Store', 'Thumbs.db', 'desktop.ini', 'node_modules'];

const byName = new Intl.Collator().compare;

/** A local folder that is created in the file space, with the files and folders in it. */
interface DroppedFolder {
  readonly path: string;
  /** The folder that the user dropped. Links that lead out of it are not uploaded. */
  readonly root: string;
  readonly parentId: string | null;
  readonly level: number;
}

/** Creates dropped folders in the file space, and queues the dropped files and those in the folders. */
export async function queueDropped(
  paths: readonly string[],
  parentId: string | null,
  options: DropOptions,
): Promise<UploadQueuedAnswer> {
  const { client, queue } = options;
  const isOwner = createOwnerCheck(client);
  const { upload, counts } = createFolderUpload(options);
  const files: string[] = [];
  const folders: string[] = [];
  for (const path of paths) {
    const isFolder = (await lstat(path).catch(() => undefined))?.isDirectory();
    (isFolder ? folders : files).push(path);
  }
  // First the files, because each folder has to wait for the server's response.
  const queuedFiles = isOwner() ? queue.add(files, parentId) : 0;
  for (const path of folders) await upload({ path, root: path, parentId, level: 1 });
  const { queued, skipped } = counts();
  return { queued: queued + queuedFiles, ...(skipped > 0 && { skipped }) };
}

/** Uploads folders one after another, and counts their files. */
function createFolderUpload(options: DropOptions) {
  const { client, service, queue, log } = options;
  const isOwner = createOwnerCheck(client);
  let queued = 0;
  let skipped = 0;
  let capped = false;

  /** Uploads a folder, or adds a row for it, so that a failure does not stop the next folder. */
  async function upload(folder: DroppedFolder): Promise<void> {
    const failure = await tryUpload(folder);
    if (!failure || !isOwner()) return;
    queue.rejectFolder(normalizedBaseName(folder.path), folder.parentId, failure, () =>
      createFolderUpload(options).tryUpload(folder),
    );
  }

  async function tryUpload(folder: DroppedFolder): Promise<UploadFailure | undefined> {
    const { path, root, parentId, level } = folder;
    const name = normalizedBaseName(path);
    if (!isOwner()) return undefined;
    if (level > MAX_DROP_DEPTH) {
      queue.reject([name], parentId, 'too-many-files');
      return undefined;
    }
    const content = await readFolder(path, root).catch((error: unknown) => {
      log(`[library] team-space drop: a folder could not be read (${errorClassOf(error)})`);
    });
    if (!content) return 'read-failed';
    if (!isOwner()) return undefined;
    const created = await createFolder(folder, name);
    if (created.kind !== 'ok') return created.kind;
    if (!isOwner()) return undefined;

    const { id } = created.value;
    const files = content.files.slice(0, MAX_DROP_FILES - queued);
    capped ||= files.length < content.files.length;
    // Files can wait for a long time. Until then, a link may take their place.
    queued += queue.add(files, id, { root });
    skipped += content.skipped;
    queue.reject(content.outside, id, 'not-a-file');
    for (const inner of content.folders) {
      if (capped) break;
      await upload({ path: inner, root, parentId: id, level: level + 1 });
    }
    if (capped && isOwner()) queue.reject([name], id, 'too-many-files');
    return undefined;
  }

  /**
   * Creates the folder. If an earlier attempt has created it and the response was lost, returns that
   * empty folder, but never in place of the dropped folder itself: there, it may be a colleague's.
   */
  async function createFolder(
    { parentId, level }: DroppedFolder,
    name: string,
  ): Promise<MyFilesResult<MyFileNode>> {
    const created = await service.createFolder(parentId, name);
    if (created.kind !== 'name-conflict' || level === 1) return created;
    const list = await service.list();
    if (list.kind !== 'live') return { kind: list.kind };
    const { nodes } = list.listing;
    const value = nodes.find(
      (node) => node.kind === 'folder' && node.parentId === parentId && node.name === name,
    );
    const isEmpty = value && !nodes.some((node) => node.parentId === value.id);
    return isEmpty ? { kind: 'ok', value } : created;
  }

  return { upload, tryUpload, counts: () => ({ queued, skipped }) };
}

async function readFolder(folder: string, root: string) {
  const entries = await readdir(folder, { withFileTypes: true });
  const included = entries
    .filter(({ name }) => !isSkippedInDrop(name))
    .sort((one, other) => byName(one.name, other.name));
  const pathOf = ({ name }: Dirent) => join(folder, name);
  const outside = new Set<Dirent>();
  for (const entry of included) {
    if (entry.isSymbolicLink() && (await leadsOut(pathOf(entry), root))) outside.add(entry);
  }
  const inside = included.filter((entry) => !outside.has(entry));
  return {
    files: inside.filter((entry) => !entry.isDirectory()).map(pathOf),
    folders: inside.filter((entry) => entry.isDirectory()).map(pathOf),
    /** Names of the links that lead out of the root. */
    outside: [...outside].map(({ name }) => name),
    skipped: entries.length - included.length,
  };
}

/** Returns whether a file or folder inside a dropped folder is left out, such as hidden files. */
export function isSkippedInDrop(name: string): boolean {
  return name.startsWith('.') || IGNORED.includes(name);
}

/** Users who drop a folder don't expect to share what its links lead to, such as a private key. */
async function leadsOut(link: string, root: string): Promise<boolean> {
  try {
    return !isWithin(await realpath(root), await realpath(link));
  } catch {
    return true;
  }
}
