import { join } from 'node:path';
import type { AppServerAccess, SessionManager } from '../account/index.ts';
import { errorClassOf } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import { throttle } from '../common/throttle.ts';
import type { PickFiles, Platform } from '../platform/index.ts';
import { createMyFilesCache } from './contents/cache.ts';
import { createMyFilesFetch } from './contents/fetch.ts';
import { registerMyFilesFetchIpcHandlers } from './contents/page-requests.ts';
import type { MaterialCopies, MaterialSpace, MyFilesClient } from './contracts.ts';
import type { LibraryIndex } from './local/harness-index.ts';
import type { FileSpaceChannels } from './page-api.ts';
import type { MyFilesOwner } from './records.ts';
import { createMyFilesOfflineStore } from './spaces/offline-store.ts';
import { registerMyFilesIpcHandlers } from './spaces/page-requests.ts';
import { createMyFilesService } from './spaces/service.ts';
import { dialogTitles } from './texts.ts';
import { queueDropped } from './uploads/drop.ts';
import { registerMyFilesUploadIpcHandlers } from './uploads/page-requests.ts';
import { createMyFilesUploadQueue } from './uploads/queue.ts';
import type { StoragePut } from './uploads/storage-put.ts';

export interface FileSpaceOptions extends AppServerAccess {
  readonly session: AppServerAccess['session'] & Pick<SessionManager, 'subscribe' | 'isUnreadable'>;
  readonly userData: string;
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  /** Uploads to the storage server. */
  readonly put: StoragePut;
  readonly pickFiles: PickFiles;
  /** Asks the user where to save a file with this name. Returns undefined if the user cancels. */
  readonly pickSaveLocation: (name: string) => Promise<string | undefined>;
  readonly markOrigin: Platform['markOrigin'];
  /** Looks up which local files the agent has created. */
  readonly indexedPaths: LibraryIndex;
  /** Folder of the agent's own files. */
  readonly harnessHome: string;
  readonly materials: MaterialCopies;
  readonly onQuit: (end: () => void) => void;
  readonly log: Log;
}

/**
 * Pause between two "changed" pushes. After each one, the page requests the whole listing, which takes
 * longer with more files. Many uploads would otherwise keep the app busy.
 */
const changePauseMs = (fileCount: number) => 300 + fileCount / 20;

/** What differs between My Files and Team Space. */
export interface FileSpaceDefinition {
  readonly name: 'my-files' | 'team-space';
  readonly channels: FileSpaceChannels;
  readonly client: MyFilesClient;
  /** True if colleagues can change the files, too, and the user may lack the right to write. */
  readonly isShared: boolean;
  /** Returns the text by which pages tell owners apart. Null if the owner is unknown. */
  readonly scopeOf: (owner: MyFilesOwner | null) => string | null;
}

/** Creates the services of one file space, and registers its page requests. */
export function openFileSpace(options: FileSpaceOptions, space: FileSpaceDefinition) {
  const { appOrigin, session, userData, requests, push, pickFiles, log } = options;
  const { name, channels, client, isShared } = space;
  const directory = join(userData, 'library', name);
  const store = createMyFilesOfflineStore({ directory, label: name, log });
  const cache = createMyFilesCache({
    client,
    request: options.request,
    appOrigin,
    directory: join(directory, 'cache'),
    space: name,
    log,
  });
  let fileCount = 0;
  const changed = throttle(
    () => changePauseMs(fileCount),
    () => push(channels.changed, { reason: 'changed' }),
  );
  const uploads = createMyFilesUploadQueue({
    client,
    put: options.put,
    appOrigin,
    push: (snapshot) => push(channels.uploadsChanged, snapshot),
    uploaded: changed,
    replaced: (id) => cache.forget([id]),
    ...(isShared && { refused: changed, interactiveNames: true }),
    log,
  });
  const service = createMyFilesService({
    client,
    store,
    push: (change) => (change.reason === 'changed' ? changed() : push(channels.changed, change)),
    onListing({ nodes, usage }) {
      fileCount = nodes.length;
      uploads.noteUsage(usage);
    },
    async onRemoved(ids, owner) {
      try {
        await options.materials.revoke(name, owner, ids);
      } finally {
        if (!owner.signal.aborted) await cache.forget(ids);
      }
    },
    async endTransfers() {
      uploads.discard();
      await cache.discard();
    },
  });
  const fetch = createMyFilesFetch({ ...options, service, cache, space: name });
  options.onQuit(uploads.discard);

  registerMyFilesIpcHandlers(requests, channels, service);
  registerMyFilesUploadIpcHandlers({
    ...options,
    channels,
    client,
    queue: uploads,
    pickFiles: () => pickFiles({ kind: 'files', title: dialogTitles[name].upload }),
    async pickReplaceFile() {
      const [path] = await pickFiles({ kind: 'file', title: dialogTitles[name].replace });
      return path;
    },
    async findReplaceTarget(id) {
      const result = await service.list();
      if (result.kind !== 'live') return { kind: result.kind };
      const { nodes, canWrite } = result.listing;
      if (isShared && !canWrite) return { kind: 'forbidden' };
      return { kind: 'ok', value: nodes.find((node) => node.id === id) };
    },
    drop: async (paths, parentId) =>
      isShared
        ? queueDropped(paths, parentId, { client, service, queue: uploads, log })
        : { queued: uploads.add(paths, parentId) },
  });

  registerMyFilesFetchIpcHandlers(requests, channels, fetch, () => space.scopeOf(client.owner()));

  function follow(): void {
    service.sessionChanged().catch((error) => {
      log(`[library] ${name} could not follow the session (${errorClassOf(error)})`);
    });
  }
  session.subscribe(() => isSettled(session) && follow());
  if (isSettled(session)) follow();
  const materials: MaterialSpace = {
    owner: client.owner,
    list: service.list,
    ensure: cache.ensure,
    directory,
  };
  return { service, materials, cache, fetch, uploads };
}

/**
 * Returns false while it is unknown who is signed in, or in which workspace. The files on this computer
 * are kept until then.
 */
function isSettled({ getState, isUnreadable }: FileSpaceOptions['session']): boolean {
  const state = getState();
  return state.status === 'signed-in' ? state.workspaceSlug !== undefined : !isUnreadable();
}
