import { basename } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { requiredId } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isOneOf } from '../../common/records.ts';
import { isSha256 } from '../../common/sha256.ts';
import type { MyFilesClient } from '../contracts.ts';
import type { LibraryIndex } from '../local/harness-index.ts';
import { libraryPathsOf } from '../local/paths.ts';
import { chooseTeamSpaceUpload, type FileSpaceChannels } from '../page-api.ts';
import type { MyFileNode, MyFilesResult, UploadQueuedAnswer } from '../records.ts';
import { createOwnerCheck } from '../spaces/owner.ts';
import { parentIdOf } from '../spaces/page-requests.ts';
import type { MyFilesUploadQueue } from './queue.ts';

export interface UploadRequestsOptions {
  readonly requests: PageRequestRegistry;
  readonly channels: FileSpaceChannels;
  readonly client: Pick<MyFilesClient, 'owner'>;
  readonly queue: Pick<
    MyFilesUploadQueue,
    'add' | 'replace' | 'reject' | 'retry' | 'dismiss' | 'snapshot'
  >;
  /** Shows a file dialog. Returns an empty list if the user cancels. */
  readonly pickFiles: () => Promise<readonly string[]>;
  readonly pickReplaceFile: () => Promise<string | undefined>;
  /** Looks up a file in a new listing. Fails if the user cannot replace files. */
  readonly findReplaceTarget: (id: string) => Promise<MyFilesResult<MyFileNode | undefined>>;
  readonly indexedPaths: LibraryIndex;
  /** Folder of the agent's own files. */
  readonly harnessHome: string;
  /** Uploads files and folders that the user has dropped on the page. */
  readonly drop: (paths: readonly string[], parentId: string | null) => Promise<UploadQueuedAnswer>;
  readonly log: Log;
}

/** Limit for the files in one request or one file dialog. */
const MAX_MY_FILES_UPLOAD_BATCH = 200;

/**
 * Handles page requests for uploads into one file space. A file that cannot be uploaded gets a failed row
 * in the list of uploads.
 */
export function registerMyFilesUploadIpcHandlers(options: UploadRequestsOptions): void {
  const { requests, client, queue, log } = options;
  const channels = options.channels.requests;

  requests.handle(channels.uploadPick, async ([parent]) => {
    const parentId = parentIdOf(parent);
    const isOwner = createOwnerCheck(client);
    const paths = await options.pickFiles();
    if (!isOwner()) return { queued: 0 };
    const queued = queue.add(paths.slice(0, MAX_MY_FILES_UPLOAD_BATCH), parentId);
    queue.reject(namesOf(paths.slice(MAX_MY_FILES_UPLOAD_BATCH)), parentId, 'too-many-files');
    return { queued };
  });

  requests.handle(channels.replacePick, async ([file, expectedSha256]) => {
    const id = requiredId(file, 'File id');
    if (!isSha256(expectedSha256)) throw new Error('Invalid file version');
    const isOwner = createOwnerCheck(client);
    const path = await options.pickReplaceFile();
    if (path === undefined) return { queued: 0 };
    // The file may have changed while the dialog was open.
    const result = await options.findReplaceTarget(id);
    if (!isOwner()) return { queued: 0 };
    const target = result.kind === 'ok' ? result.value : undefined;
    if (target?.kind === 'file' && target.sha256 === expectedSha256) {
      return { queued: queue.replace(path, target) };
    }
    const { name, parentId } = target ?? { name: basename(path), parentId: null };
    queue.reject([name], parentId, result.kind === 'ok' ? 'replace-conflict' : result.kind);
    return { queued: 0 };
  });

  requests.handle(channels.uploadDropped, ([batch, parent]) =>
    options.drop(batchOf(batch), parentIdOf(parent)),
  );

  requests.handle(channels.uploadLocal, async ([batch, parent]) => {
    const paths = batchOf(batch);
    const parentId = parentIdOf(parent);
    const isOwner = createOwnerCheck(client);
    const listed = await options.indexedPaths(paths).catch((error: unknown) => {
      log(`[library] my-files save: index lookup failed (${errorClassOf(error)})`);
    });
    if (!isOwner()) return { queued: 0 };
    if (!listed) {
      queue.reject(namesOf(paths), parentId, 'failed');
      return { queued: 0 };
    }
    const others = paths.filter((path) => !listed.has(path));
    queue.reject(namesOf(others), parentId, 'not-indexed');
    return {
      queued: queue.add(
        paths.filter((path) => listed.has(path)),
        parentId,
        // A link among the agent's files could lead anywhere, as to a private key.
        { followLinks: false, root: options.harnessHome },
      ),
    };
  });

  requests.handle(channels.retryUpload, ([id]) => queue.retry(requiredId(id, 'Upload id')));
  requests.handle(channels.dismissUpload, ([id]) => queue.dismiss(requiredId(id, 'Upload id')));
  requests.handle(channels.uploads, queue.snapshot);
}

/** Handles the user's choice about a file with the same name. */
export function registerUploadChoice(
  requests: PageRequestRegistry,
  queue: Pick<MyFilesUploadQueue, 'choose'>,
): void {
  requests.handle(chooseTeamSpaceUpload, ([id, action, candidateId]) => {
    if (!isOneOf(['update', 'new', 'cancel'] as const, action)) {
      throw new Error('Invalid upload choice');
    }
    const uploadId = requiredId(id, 'Upload id');
    const candidate = candidateId === undefined ? undefined : requiredId(candidateId, 'File id');
    return queue.choose(uploadId, action, candidate);
  });
}

function batchOf(value: unknown): readonly string[] {
  const paths = libraryPathsOf(value);
  if (paths.length <= MAX_MY_FILES_UPLOAD_BATCH) return paths;
  throw new Error(`At most ${MAX_MY_FILES_UPLOAD_BATCH} files can be uploaded at once.`);
}

function namesOf(paths: readonly string[]): readonly string[] {
  return paths.map((path) => basename(path));
}
