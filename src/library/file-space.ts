import { join } from 'node:path';
import type { AppServerAccess, SessionManager } from '../account/index.ts';
import { errorClassOf } from '../common/errors.ts';
import type { Bilingual } from '../common/language.ts';
import type { Log } from '../common/log.ts';
import { paced } from '../common/paced.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import { type FileSpaceChannels, myFilesChannels, teamSpaceChannels } from './channels.ts';
import type { DirectUploads, MyFilesClient, MyFilesService } from './contracts.ts';
import type { LibraryIndex } from './local/harness-index.ts';
import { registerMyFilesIpcHandlers } from './page-requests.ts';
import { createMyFilesClient, createTeamSpaceClient } from './spaces/client.ts';
import { createMyFilesOfflineStore } from './spaces/offline-store.ts';
import { createMyFilesService } from './spaces/service.ts';
import { dialogTitles } from './texts.ts';
import { queueDropped } from './uploads/drop.ts';
import { registerMyFilesUploadIpcHandlers, registerUploadChoice } from './uploads/page-requests.ts';
import { createMyFilesUploadQueue } from './uploads/queue.ts';
import type { StoragePut } from './uploads/storage-put.ts';

export interface FileSpaceOptions extends AppServerAccess {
  readonly session: AppServerAccess['session'] & Pick<SessionManager, 'subscribe' | 'isUnreadable'>;
  readonly userData: string;
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly put: StoragePut;
  /** Has the person choose files of this computer; none when they choose nothing. */
  readonly pick: (kind: 'file' | 'files', title: Bilingual) => Promise<readonly string[]>;
  /** Which files the agent has made. */
  readonly indexedPaths: LibraryIndex;
  readonly onQuit: (end: () => void) => void;
  readonly log: Log;
}

/** Each change has the page ask for the whole listing, and a thousand uploads are as many changes. */
const CHANGES_APART_MS = 300;

/** The person's own cloud files. */
export function registerMyFiles(options: FileSpaceOptions): MyFilesService {
  const client = createMyFilesClient(options);
  const { service } = openFileSpace(options, {
    name: 'my-files',
    channels: myFilesChannels,
    client,
    isShared: false,
  });
  return service;
}

/** Those of their whole workspace. */
export function registerTeamSpace(
  options: FileSpaceOptions,
): MyFilesService & Pick<DirectUploads, 'uploadFile'> {
  const client = createTeamSpaceClient(options);
  const { service, uploads } = openFileSpace(options, {
    name: 'team-space',
    channels: teamSpaceChannels,
    client,
    isShared: true,
  });
  registerUploadChoice(options.requests, uploads);
  return Object.freeze({ ...service, uploadFile: uploads.uploadFile });
}

interface FileSpace {
  readonly name: 'my-files' | 'team-space';
  readonly channels: FileSpaceChannels;
  readonly client: MyFilesClient;
  /** Others write there too, and decide who may. */
  readonly isShared: boolean;
}

function openFileSpace(options: FileSpaceOptions, space: FileSpace) {
  const { session, userData, requests, push, pick, log } = options;
  const { name, channels, client, isShared } = space;
  const store = createMyFilesOfflineStore({
    directory: join(userData, 'library', name),
    label: name,
    log,
  });
  const changed = paced(CHANGES_APART_MS, () => push(channels.changed, { reason: 'changed' }));
  const uploads = createMyFilesUploadQueue({
    client,
    put: options.put,
    push: (snapshot) => push(channels.uploadsChanged, snapshot),
    uploaded: changed,
    async replaced() {},
    ...(isShared && { refused: changed, interactiveNames: true }),
    log,
  });
  const service = createMyFilesService({
    client,
    store,
    push: (change) => (change.reason === 'changed' ? changed() : push(channels.changed, change)),
    onListing: ({ usage }) => uploads.noteUsage(usage),
    async onRemoved() {},
    async endTransfers() {
      uploads.discard();
    },
  });
  options.onQuit(uploads.discard);

  registerMyFilesIpcHandlers(requests, channels, service);
  const { createFolder } = service;
  registerMyFilesUploadIpcHandlers({
    ...options,
    channels,
    client,
    queue: uploads,
    pickFiles: () => pick('files', dialogTitles[name].upload),
    pickReplaceFile: async () => (await pick('file', dialogTitles[name].replace))[0],
    async findReplaceTarget(id) {
      const answer = await service.list();
      if (answer.kind !== 'live' || (isShared && !answer.listing.canWrite)) return undefined;
      return answer.listing.nodes.find((node) => node.id === id);
    },
    drop: async (paths, parentId) =>
      isShared
        ? queueDropped(paths, parentId, { client, createFolder, queue: uploads, log })
        : { queued: uploads.add(paths, parentId) },
  });

  function follow(): void {
    service.sessionChanged().catch((error) => {
      log(`[library] ${name} could not follow the session (${errorClassOf(error)})`);
    });
  }
  session.subscribe(() => isSettled(session) && follow());
  if (isSettled(session)) follow();
  return { service, uploads };
}

/** Whoever cannot be told from a stranger yet keeps their files until they can. */
function isSettled({ getState, isUnreadable }: FileSpaceOptions['session']): boolean {
  const state = getState();
  return state.status === 'signed-in' ? state.workspaceSlug !== undefined : !isUnreadable();
}
