import { createRequestMethods, type PageChannel } from '../common/page-channel.ts';
import {
  chooseTeamSpaceUpload,
  type FileSpaceChannels,
  libraryRequests,
  myFilesChannels,
  teamSpaceChannels,
} from './page-api.ts';
import type { MyFilesChange, UploadQueuedAnswer, UploadsSnapshot } from './records.ts';

/** The page global `ravkMyFiles`. */
export function createMyFilesBridge(channel: PageChannel) {
  return Object.freeze(createFileSpaceBridge(channel, myFilesChannels));
}

/** The page global `ravkTeamSpace`. */
export function createTeamSpaceBridge(channel: PageChannel) {
  return Object.freeze({
    ...createFileSpaceBridge(channel, teamSpaceChannels),
    ...createRequestMethods(channel, { chooseUpload: chooseTeamSpaceUpload }),
  });
}

/** The page global `ravkLibrary`. */
export function createLibraryBridge(channel: PageChannel) {
  const ask = createRequestMethods(channel, libraryRequests);
  return Object.freeze({
    ...ask,
    copyPaths: (paths: Iterable<string>) => ask.copyPaths([...paths]),
    trash: (paths: Iterable<string>) => ask.trash([...paths]),
    readFile: (path: string, maxBytes: number) => ask.readFile({ path, maxBytes }),
  });
}

/** A missing parent folder means the root, except for `move`. */
function createFileSpaceBridge(channel: PageChannel, channels: FileSpaceChannels) {
  const ask = createRequestMethods(channel, channels.requests);
  return {
    ...ask,
    createFolder: (parentId: string | null | undefined, name: string) =>
      ask.createFolder(parentId ?? null, name),
    uploadPick: (parentId?: string | null) => ask.uploadPick(parentId ?? null),
    /** Leaves out files that a script has created, because they have no path. */
    async uploadDropped(
      files: Iterable<object>,
      parentId?: string | null,
    ): Promise<UploadQueuedAnswer> {
      const paths = await Promise.all(
        [...files].map((file) => channel.pathOf(file).catch(() => '')),
      );
      const found = paths.filter((path) => path !== '');
      return found.length > 0 ? ask.uploadDropped(found, parentId ?? null) : { queued: 0 };
    },
    uploadLocal: (paths: Iterable<string>, parentId?: string | null) =>
      ask.uploadLocal([...paths], parentId ?? null),
    read: (id: string, maxBytes: number, mode: 'whole' | 'head' = 'whole', offset = 0) =>
      ask.read(id, maxBytes, mode, offset),
    onChanged: (listener: (change: MyFilesChange) => void) =>
      channel.subscribe(channels.changed, (change) => listener(change)),
    onUploads: (listener: (snapshot: UploadsSnapshot) => void) =>
      channel.subscribe(channels.uploadsChanged, (snapshot) => listener(snapshot)),
  };
}
