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
  readonly queue: Pick<
    MyFilesUploadQueue,
    'add' | 'reject' | 'rejectFolder' | 'createFolderWhenOnline'
  >;
  readonly log: Log;
}

/** Limit for the files in the folders of one drop. Files dropped beside folders don't count. */
const MAX_DROP_FILES = 1000;
/** Limit for nested folders. The dropped folder itself is level 1. */
export const MAX_DROP_DEPTH = 32;
/** Names that operating systems and developer tools create in folders. */
const IGNORED = ['.DS_Store', 'Thumbs.db', 'desktop.ini', 'node_modules'];

/**
 * Failures after which the server may have created the folder, although it did not confirm that.
 */
const MAY_HAVE_CREATED: readonly UploadFailure[] = ['offline', 'failed', 'read-failed'];

const byName = new Intl.Collator().compare;

/** A local folder that is created in the file space, with the files and folders in it. */
interface DroppedFolder {
  readonly path: string;
  /** The folder that the user dropped. Links that lead out of it are not uploaded. */
  readonly root: string;
  readonly parentId: string | null;
  readonly level: number;
  /** True if the last attempt may have created the folder. */
  readonly mayExist: boolean;
}

/** Creates dropped folders in the file space, and queues the dropped files and those in the folders. */
export async function queueDropped(
  paths: readonly string[],
  parentId: string | null,
  options: DropOptions,
): Promise<UploadQueuedAnswer> {
  const { client, queue } = options;
  const isOwner = createOwnerCheck(client);
  const upload = createFolderUpload(options);
  const files: string[] = [];
  const folders: string[] = [];
  for (const path of paths) {
    const isFolder = (await lstat(path).catch(() => undefined))?.isDirectory();
    (isFolder ? folders : files).push(path);
  }
  // First the files, because the folders can wait for a long time until the server responds.
  const queuedFiles = isOwner() ? queue.add(files, parentId) : 0;
  for (const path of folders) {
    await upload.add({ path, root: path, parentId, level: 1, mayExist: false });
  }
  const { queued, skipped } = upload.counts();
  return { queued: queued + queuedFiles, ...(skipped > 0 && { skipped }) };
}

/** Uploads folders one after another, and counts their files. */
function createFolderUpload(options: DropOptions) {
  const { client, service, queue, log } = options;
  const isOwner = createOwnerCheck(client);
  let queued = 0;
  let skipped = 0;
  let capped = false;

  async function add(folder: DroppedFolder): Promise<void> {
    const { path, root, parentId, level } = folder;
    const name = normalizedBaseName(path);
    const reject = (failure: UploadFailure) =>
      queue.rejectFolder(name, parentId, failure, () => {
        const mayExist = MAY_HAVE_CREATED.includes(failure);
        return createFolderUpload(options).add({ ...folder, mayExist });
      });

    if (!isOwner()) return;
    if (level > MAX_DROP_DEPTH) return queue.reject([name], parentId, 'too-many-files');
    let created = await createFolder(service, name, folder);
    if (created.kind === 'offline' && isOwner()) {
      const again = { ...folder, mayExist: true };
      created = await queue.createFolderWhenOnline(name, parentId, () =>
        createFolder(service, name, again),
      );
    }
    if (!isOwner()) return;
    if (created.kind !== 'ok') return reject(created.kind);

    const content = await readFolder(path, root).catch((error: unknown) => {
      log(`[library] team-space drop: a folder could not be read (${errorClassOf(error)})`);
    });
    if (!isOwner()) return;
    if (!content) return reject('read-failed');
    const { id } = created.value;
    const files = content.files.slice(0, MAX_DROP_FILES - queued);
    capped ||= files.length < content.files.length;
    // Files can wait for a long time. Until then, a link may take their place.
    queued += queue.add(files, id, { root });
    skipped += content.skipped;
    queue.reject(content.outside, id, 'not-a-file');
    for (const inner of content.folders) {
      if (capped) break;
      await add({ path: inner, root, parentId: id, level: level + 1, mayExist: false });
    }
    if (capped && isOwner()) queue.reject([name], id, 'too-many-files');
  }

  return { add, counts: () => ({ queued, skipped }) };
}

/**
 * Creates a folder in the file space. If the response to an earlier attempt was lost, the name is
 * taken by the folder from that attempt, which is used as long as it is empty.
 */
async function createFolder(
  service: DropOptions['service'],
  name: string,
  { parentId, mayExist }: DroppedFolder,
): Promise<MyFilesResult<MyFileNode>> {
  const created = await service.createFolder(parentId, name);
  if (created.kind !== 'name-conflict' || !mayExist) return created;
  const result = await service.list();
  if (result.kind !== 'live') return { kind: result.kind };
  const { nodes } = result.listing;
  const existing = nodes.find(
    (node) => node.kind === 'folder' && node.parentId === parentId && node.name === name,
  );
  const isEmpty = existing && !nodes.some((node) => node.parentId === existing.id);
  return isEmpty ? { kind: 'ok', value: existing } : created;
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
