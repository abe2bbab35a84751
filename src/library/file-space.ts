import { join } from 'node:path';
import type { AppServerAccess, SessionManager } from '../account/index.ts';
import { errorClassOf } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import { paced } from '../common/paced.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import { type FileSpaceChannels, myFilesChannels, teamSpaceChannels } from './channels.ts';
import type { MyFilesClient, MyFilesService } from './contracts.ts';
import { registerMyFilesIpcHandlers } from './page-requests.ts';
import { createMyFilesClient, createTeamSpaceClient } from './spaces/client.ts';
import { createMyFilesOfflineStore } from './spaces/offline-store.ts';
import { createMyFilesService } from './spaces/service.ts';

export interface FileSpaceOptions extends AppServerAccess {
  readonly session: AppServerAccess['session'] & Pick<SessionManager, 'subscribe' | 'isUnreadable'>;
  readonly userData: string;
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly log: Log;
}

/** Each change has the page ask for the whole listing, and a thousand uploads are as many changes. */
const CHANGES_APART_MS = 300;

/** The person's own cloud files. */
export function registerMyFiles(options: FileSpaceOptions): MyFilesService {
  const client = createMyFilesClient(options);
  return openFileSpace(options, { name: 'my-files', channels: myFilesChannels, client });
}

/** Those of their whole workspace. */
export function registerTeamSpace(options: FileSpaceOptions): MyFilesService {
  const client = createTeamSpaceClient(options);
  return openFileSpace(options, { name: 'team-space', channels: teamSpaceChannels, client });
}

interface FileSpace {
  readonly name: 'my-files' | 'team-space';
  readonly channels: FileSpaceChannels;
  readonly client: MyFilesClient;
}

function openFileSpace(options: FileSpaceOptions, space: FileSpace): MyFilesService {
  const { session, userData, requests, push, log } = options;
  const { name, channels, client } = space;
  const store = createMyFilesOfflineStore({
    directory: join(userData, 'library', name),
    label: name,
    log,
  });
  const changed = paced(CHANGES_APART_MS, () => push(channels.changed, { reason: 'changed' }));
  const service = createMyFilesService({
    client,
    store,
    push: (change) => (change.reason === 'changed' ? changed() : push(channels.changed, change)),
    onListing() {},
    async onRemoved() {},
    async endTransfers() {},
  });
  registerMyFilesIpcHandlers(requests, channels, service);

  function follow(): void {
    service.sessionChanged().catch((error) => {
      log(`[library] ${name} could not follow the session (${errorClassOf(error)})`);
    });
  }
  session.subscribe(() => isSettled(session) && follow());
  if (isSettled(session)) follow();
  return service;
}

/** Whoever cannot be told from a stranger yet keeps their files until they can. */
function isSettled({ getState, isUnreadable }: FileSpaceOptions['session']): boolean {
  const state = getState();
  return state.status === 'signed-in' ? state.workspaceSlug !== undefined : !isUnreadable();
}
