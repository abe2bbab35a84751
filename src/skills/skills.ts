import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import {
  fetchWorkspace,
  type SessionListener,
  type SessionManager,
  signedInUserId,
} from '../account/index.ts';
import { describeError } from '../common/errors.ts';
import type { Log } from '../common/log.ts';
import { isLoopbackAddress } from '../common/loopback.ts';
import type { PageRequestRegistry, SendPush } from '../common/page-channel.ts';
import {
  createHarnessApi,
  createHarnessWorkspaceResolver,
  type HarnessAccess,
  type HarnessServices,
} from '../harness/index.ts';
import type { Library } from '../library/index.ts';
import type { PickFiles, Platform } from '../platform/index.ts';
import { workspaceAssistantsChanged } from './assistants/page-api.ts';
import { createWorkspaceAssistants, type WorkspaceAssistants } from './assistants/service.ts';
import { createSkillMarketClient, type SkillMarketClient } from './market/client.ts';
import { PlivexManagedSkillStore } from './market/managed-store.ts';
import {
  registerSkillMarketIpcHandlers,
  registerWorkspaceSkillIpcHandler,
} from './market/page-requests.ts';
import { createWorkspaceSkillInstaller } from './market/workspace-skills.ts';
import { registerMaterialPickerIpc } from './materials/picker.ts';
import {
  createMaterialSync,
  type MaterialSync,
  registerMaterialSyncIpc,
} from './materials/sync.ts';
import { personalSkillsFolder } from './personal/folder.ts';
import { registerLocalSkillHandlers } from './personal/page-requests.ts';
import { LocalSkillStore } from './personal/store.ts';
import { createUploadLinks } from './upload/links.ts';
import { listOwnSkills } from './upload/own-skills.ts';
import { registerAssistantUploadIpc } from './upload/page-requests.ts';
import { createSkillPublishClient } from './upload/publish.ts';
import { createAssistantUpload } from './upload/service.ts';
import { createSkillSources } from './upload/skill-sources.ts';
import { createHarnessRecordReader } from './upload/source-record.ts';
import { createWorkspaceAssistantsWriteClient } from './upload/write-client.ts';
import { registerCurrentWorkspaceIpcHandlers } from './workspace/page-requests.ts';

export interface SkillsOptions {
  readonly appOrigin: string;
  readonly session: SessionManager;
  readonly platform: Platform;
  readonly userData: string;
  readonly harness: HarnessAccess;
  /** The harness's own folder. It contains the user's skills. */
  readonly harnessHome: string;
  readonly library: Pick<Library, 'myFiles' | 'teamSpace'>;
  readonly requests: PageRequestRegistry;
  readonly push: SendPush;
  readonly pickFiles: PickFiles;
  /** Time between two requests for the list of workspace assistants. */
  readonly pollIntervalMs: number;
  readonly log: Log;
}

export interface Skills {
  readonly assistants: WorkspaceAssistants;
  /** Local copies of cloud files that assistants use as materials. */
  readonly materials: MaterialSync;
  readonly sessionListener: SessionListener;
  readonly harnessServices: Pick<HarnessServices, 'builtinSkillsDir' | 'assistantMaterials'>;
}

/** Timeout for reading one of the user's assistants from the harness. */
const HARNESS_TIMEOUT_MS = 15_000;

/** Writes to standard error instead of harness.log. */
const warn: Log = (line) => console.warn(line);

/** Creates the services for skills and assistants, and registers their page requests. */
export function registerSkills(options: SkillsOptions): Skills {
  const { platform, userData, harnessHome, library, requests, pickFiles, log } = options;
  const { myFiles, teamSpace } = library;
  const materialsSecret = randomBytes(32).toString('hex');

  const { assistants, sessionListener } = createAssistants(options);
  const materials = createMaterialSync({
    spaces: { 'my-files': myFiles.materials, 'team-space': teamSpace.materials },
    log,
  });
  registerMaterialPickerIpc({ requests, pickFiles, secret: materialsSecret, log });
  registerMaterialSyncIpc({ requests, sync: materials.sync });

  const store = new LocalSkillStore(harnessHome, warn);
  registerLocalSkillHandlers({ requests, store, pickFiles, log: warn });
  const resolveWorkspace = createHarnessWorkspaceResolver(harnessHome);
  registerCurrentWorkspaceIpcHandlers({ requests, platform, resolveWorkspace, log: warn });

  const market = registerMarket(options, assistants);
  registerUpload(options, assistants, market);

  return Object.freeze<Skills>({
    assistants,
    materials,
    sessionListener,
    harnessServices: {
      builtinSkillsDir: join(platform.application.resourcesDirectory, 'skills'),
      assistantMaterials: { secret: materialsSecret, userData },
    },
  });
}

function createAssistants(options: SkillsOptions): Pick<Skills, 'assistants' | 'sessionListener'> {
  const { appOrigin, session, platform, push, log } = options;
  const { request } = platform;

  const assistants = createWorkspaceAssistants({
    ...options,
    getSignedInUserId: () => signedInUserId(session),
    getOrganizationId: session.getOrganizationId,
    getWorkspaceSlug: () => fetchWorkspace({ appOrigin, session, request }),
    request,
    logger: (line) => log(`[assistants] ${line}`),
    onChanged: () => push(workspaceAssistantsChanged, { kind: 'list' }),
  });
  const sessionListener: SessionListener = {
    signOutStep: 'removing the workspace assistants',
    async onSignIn() {
      await assistants.refresh();
    },
    onSigningOut: assistants.clearForSignOut,
  };
  return { assistants, sessionListener };
}

interface SkillMarket {
  readonly client: SkillMarketClient;
  /** Contains the skills that were installed from the market. */
  readonly store: PlivexManagedSkillStore;
}

function registerMarket(options: SkillsOptions, assistants: WorkspaceAssistants): SkillMarket {
  const { appOrigin, session, platform, harnessHome, requests, push } = options;
  const market = {
    client: createSkillMarketClient({ appOrigin, session, request: platform.request }),
    store: new PlivexManagedSkillStore(harnessHome),
    log: warn,
  };
  void market.store.recover().catch((error: unknown) => {
    warn(`[skills] interrupted installs could not be cleaned up (${describeError(error)})`);
  });
  registerSkillMarketIpcHandlers({ ...market, requests });
  const installer = createWorkspaceSkillInstaller({
    ...market,
    readAssistants: assistants.read,
    async ownSkillNames() {
      const own = await listOwnSkills(personalSkillsFolder(harnessHome), { log: warn });
      return new Set(own.keys());
    },
    onInstalled: (names) => push(workspaceAssistantsChanged, { kind: 'skills', names }),
  });
  registerWorkspaceSkillIpcHandler(requests, installer);
  return market;
}

function registerUpload(
  options: SkillsOptions,
  assistants: WorkspaceAssistants,
  market: SkillMarket,
): void {
  const { appOrigin, session, platform, harness, harnessHome, library, requests } = options;
  const { myFiles, teamSpace } = library;
  const access = { appOrigin, session, request: platform.request };
  const log: Log = (line) => options.log(`[assistant-upload] ${line}`);
  const askHarness = createHarnessApi({ ...harness, timeoutMs: HARNESS_TIMEOUT_MS });
  const upload = createAssistantUpload({
    readRecord: createHarnessRecordReader(askHarness),
    skills: createSkillSources({
      ownRoot: personalSkillsFolder(harnessHome),
      store: market.store,
      log,
    }),
    links: createUploadLinks(options.userData, log),
    client: createWorkspaceAssistantsWriteClient(access),
    publish: createSkillPublishClient(access),
    market: market.client,
    materials: { teamSpace, myFiles: myFiles.materials },
    session,
    // A server on this computer needs no network.
    isOnline: () => isLoopbackAddress(new URL(appOrigin).hostname) || platform.isOnline(),
    refreshWorkspace: assistants.fetchLatest,
    readWorkspaceAssistants: assistants.read,
    log,
  });
  registerAssistantUploadIpc(requests, upload);
}
