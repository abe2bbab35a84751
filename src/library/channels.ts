import { pagePush, pageRequest } from '../common/page-channel.ts';
import type {
  LibraryPathResult,
  MyFileNode,
  MyFilesAnswer,
  MyFilesChange,
  MyFilesDownloadResult,
  MyFilesListResult,
  MyFilesReadResult,
  ReadFile,
  UploadQueuedAnswer,
  UploadsSnapshot,
} from './records.ts';

type Parent = string | null;

/** The person's own files and those of their team are asked for in the same words. */
function fileSpace(space: 'my-files' | 'team-space') {
  const ask = <Arguments extends readonly unknown[], Answer>(action: string) =>
    pageRequest<Arguments, Answer>(`library:${space}:${action}`, 'main-window');
  return Object.freeze({
    requests: Object.freeze({
      list: ask<[], MyFilesListResult>('list'),
      createFolder: ask<[parentId: Parent, name: string], MyFilesAnswer<MyFileNode>>(
        'create-folder',
      ),
      rename: ask<[id: string, name: string], MyFilesAnswer<MyFileNode>>('rename'),
      move: ask<[id: string, parentId: Parent], MyFilesAnswer<MyFileNode>>('move'),
      remove: ask<[id: string], MyFilesAnswer<null>>('remove'),
      uploadPick: ask<[parentId: Parent], UploadQueuedAnswer>('upload-pick'),
      replacePick: ask<[id: string, expectedSha256: string], UploadQueuedAnswer>('replace-pick'),
      uploadDropped: ask<[paths: readonly string[], parentId: Parent], UploadQueuedAnswer>(
        'upload-dropped',
      ),
      uploadLocal: ask<[paths: readonly string[], parentId: Parent], UploadQueuedAnswer>(
        'upload-local',
      ),
      retryUpload: ask<[id: string], boolean>('retry-upload'),
      dismissUpload: ask<[id: string], void>('dismiss-upload'),
      uploads: ask<[], UploadsSnapshot>('uploads'),
      download: ask<[id: string], MyFilesDownloadResult>('download'),
      read: ask<
        [id: string, maxBytes: number, mode: 'whole' | 'head', offset: number],
        MyFilesReadResult
      >('read'),
      workspace: ask<[], string | null>('workspace'),
    }),
    changed: pagePush<[change: MyFilesChange]>(`library:${space}:changed`),
    uploadsChanged: pagePush<[snapshot: UploadsSnapshot]>(`library:${space}:uploads-changed`),
  });
}

export type FileSpaceChannels = ReturnType<typeof fileSpace>;

export const myFilesChannels: FileSpaceChannels = fileSpace('my-files');
export const teamSpaceChannels: FileSpaceChannels = fileSpace('team-space');

/** Only the team's space puts a name clash to the person. */
export const chooseTeamSpaceUpload = pageRequest<
  [id: string, action: 'update' | 'new' | 'cancel', candidateId?: string],
  boolean
>('library:team-space:choose-upload', 'main-window');

/** Files on this computer that the agent has made. */
export const libraryRequests = {
  open: pageRequest<[path: string], LibraryPathResult>('library:open', 'main-window'),
  reveal: pageRequest<[path: string], LibraryPathResult>('library:reveal', 'main-window'),
  copyPaths: pageRequest<
    [paths: readonly string[]],
    | { readonly ok: true; readonly count: number }
    | { readonly ok: false; readonly reason: 'failed'; readonly message?: string }
  >('library:copy-paths', 'main-window'),
  trash: pageRequest<
    [paths: readonly string[]],
    { readonly results: readonly LibraryPathResult[] }
  >('library:trash', 'main-window'),
  readFile: pageRequest<
    [request: { readonly path: string; readonly maxBytes: number }],
    LibraryPathResult<ReadFile>
  >('library:read-file', 'main-window'),
} as const;
