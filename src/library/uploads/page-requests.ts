import { basename } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { requiredId } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isOneOf } from '../../common/records.ts';
import { isSha256 } from '../../common/sha256.ts';
import { chooseTeamSpaceUpload, type FileSpaceChannels } from '../channels.ts';
import type { MyFilesClient } from '../contracts.ts';
import type { LibraryIndex } from '../local/harness-index.ts';
import { libraryPathsOf } from '../local/paths.ts';
import type { MyFileNode, MyFilesAnswer, UploadQueuedAnswer } from '../records.ts';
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
  /** By a dialog; none when the person chose nothing. */
  readonly pickFiles: () => Promise<readonly string[]>;
  readonly pickReplaceFile: () => Promise<string | undefined>;
  /** As the server lists it now, or why the person cannot replace anything. */
  readonly findReplaceTarget: (id: string) => Promise<MyFilesAnswer<MyFileNode | undefined>>;
  readonly indexedPaths: LibraryIndex;
  /** What is dropped on the space. */
  readonly drop: (paths: readonly string[], parentId: string | null) => Promise<UploadQueuedAnswer>;
  readonly log: Log;
}

/** At once, from a page or a dialog. */
const MAX_MY_FILES_UPLOAD_BATCH = 200;

/** What a page asks of the uploads into one space. A path that cannot go up gets a row that says why. */
export function registerMyFilesUploadIpcHandlers(options: UploadRequestsOptions): void {
  const { requests, client, queue, log } = options;
  const channels = options.channels.requests;

  requests.handle(channels.uploadPick, async ([parent]) => {
    const parentId = parentIdOf(parent);
    const isWanted = createOwnerCheck(client);
    const paths = await options.pickFiles();
    if (!isWanted()) return { queued: 0 };
    const queued = queue.add(paths.slice(0, MAX_MY_FILES_UPLOAD_BATCH), parentId);
    queue.reject(namesOf(paths.slice(MAX_MY_FILES_UPLOAD_BATCH)), parentId, 'too-many-files');
    return { queued };
  });

  requests.handle(channels.replacePick, async ([file, expectedSha256]) => {
    const id = requiredId(file, 'File id');
    if (!isSha256(expectedSha256)) throw new Error('Invalid file version');
    const isWanted = createOwnerCheck(client);
    const path = await options.pickReplaceFile();
    if (path === undefined) return { queued: 0 };
    // Only now: the dialog may have stood there for long.
    const answer = await options.findReplaceTarget(id);
    if (!isWanted()) return { queued: 0 };
    const target = answer.kind === 'ok' ? answer.value : undefined;
    if (target?.kind === 'file' && target.sha256 === expectedSha256) {
      return { queued: queue.replace(path, target) };
    }
    const { name, parentId } = target ?? { name: basename(path), parentId: null };
    queue.reject([name], parentId, answer.kind === 'ok' ? 'replace-conflict' : answer.kind);
    return { queued: 0 };
  });

  requests.handle(channels.uploadDropped, ([batch, parent]) =>
    options.drop(batchOf(batch), parentIdOf(parent)),
  );

  requests.handle(channels.uploadLocal, async ([batch, parent]) => {
    const paths = batchOf(batch);
    const parentId = parentIdOf(parent);
    const isWanted = createOwnerCheck(client);
    const listed = await options.indexedPaths(paths).catch((error: unknown) => {
      log(`[library] my-files save: index lookup failed (${errorClassOf(error)})`);
    });
    if (!isWanted()) return { queued: 0 };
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
        { followLinks: false },
      ),
    };
  });

  requests.handle(channels.retryUpload, ([id]) => queue.retry(requiredId(id, 'Upload id')));
  requests.handle(channels.dismissUpload, ([id]) => queue.dismiss(requiredId(id, 'Upload id')));
  requests.handle(channels.uploads, queue.snapshot);
}

/** What the person says where a name is taken. */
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
