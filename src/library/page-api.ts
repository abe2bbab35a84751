import { type ArgumentCount, pagePush, pageRequest } from '../common/page-channel.ts';
import type {
  LibraryPathResult,
  MyFileNode,
  MyFilesChange,
  MyFilesDownloadResult,
  MyFilesListResult,
  MyFilesReadResult,
  MyFilesResult,
  ReadFile,
  UploadQueuedAnswer,
  UploadsSnapshot,
} from './records.ts';

type Parent = string | null;

/** Creates the page requests of a file space, which are the same for My Files and Team Space. */
function fileSpace(space: 'my-files' | 'team-space') {
  const ask = <Arguments extends readonly unknown[], Result>(
    action: string,
    count: ArgumentCount<Arguments>,
  ) => pageRequest<Arguments, Result>(`library:${space}:${action}`, 'main-window', count);
  return Object.freeze({
    requests: Object.freeze({
      list: ask<[], MyFilesListResult>('list', 0),
      createFolder: ask<[parentId: Parent, name: string], MyFilesResult<MyFileNode>>(
        'create-folder',
        2,
      ),
      rename: ask<[id: string, name: string], MyFilesResult<MyFileNode>>('rename', 2),
      move: ask<[id: string, parentId: Parent], MyFilesResult<MyFileNode>>('move', 2),
      remove: ask<[id: string], MyFilesResult<null>>('remove', 1),
      uploadPick: ask<[parentId: Parent], UploadQueuedAnswer>('upload-pick', 1),
      replacePick: ask<[id: string, expectedSha256: string], UploadQueuedAnswer>('replace-pick', 2),
      uploadDropped: ask<[paths: readonly string[], parentId: Parent], UploadQueuedAnswer>(
        'upload-dropped',
        2,
      ),
      uploadLocal: ask<[paths: readonly string[], parentId: Parent], UploadQueuedAnswer>(
        'upload-local',
        2,
      ),
      retryUpload: ask<[id: string], boolean>('retry-upload', 1),
      dismissUpload: ask<[id: string], void>('dismiss-upload', 1),
      uploads: ask<[], UploadsSnapshot>('uploads', 0),
      download: ask<[id: string], MyFilesDownloadResult>('download', 1),
      read: ask<
        [id: string, maxBytes: number, mode: 'whole' | 'head', offset: number],
        MyFilesReadResult
      >('read', 4),
      workspace: ask<[], string | null>('workspace', 0),
    }),
    changed: pagePush<[change: MyFilesChange]>(`library:${space}:changed`),
    uploadsChanged: pagePush<[snapshot: UploadsSnapshot]>(`library:${space}:uploads-changed`),
  });
}

export type FileSpaceChannels = ReturnType<typeof fileSpace>;

export const myFilesChannels: FileSpaceChannels = fileSpace('my-files');
export const teamSpaceChannels: FileSpaceChannels = fileSpace('team-space');

/** Only in Team Space, the user decides what happens if a file with the same name exists. */
export const chooseTeamSpaceUpload = pageRequest<
  [id: string, action: 'update' | 'new' | 'cancel', candidateId?: string],
  boolean
>('library:team-space:choose-upload', 'main-window', 3);

/** Requests for local files that the agent has created. */
export const libraryRequests = {
  open: pageRequest<[path: string], LibraryPathResult>('library:open', 'main-window', 1),
  reveal: pageRequest<[path: string], LibraryPathResult>('library:reveal', 'main-window', 1),
  copyPaths: pageRequest<
    [paths: readonly string[]],
    | { readonly ok: true; readonly count: number }
    | { readonly ok: false; readonly reason: 'failed'; readonly message?: string }
  >('library:copy-paths', 'main-window', 1),
  trash: pageRequest<
    [paths: readonly string[]],
    { readonly results: readonly LibraryPathResult[] }
  >('library:trash', 'main-window', 1),
  readFile: pageRequest<
    [request: { readonly path: string; readonly maxBytes: number }],
    LibraryPathResult<ReadFile>
  >('library:read-file', 'main-window', 1),
} as const;
