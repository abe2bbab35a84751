import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { fetchWorkspace, signedInUserId } from '../../account/index.ts';
import type { Log } from '../../common/log.ts';
import { isLoopbackAddress } from '../../common/loopback.ts';
import { createHarnessApi, createHarnessWorkspaceResolver } from '../../harness/index.ts';
import {
  createAssistantUpload,
  createHarnessRecordReader,
  createMaterialSync,
  createSkillMarketClient,
  createSkillPublishClient,
  createSkillSources,
  createUploadLinks,
  createWorkspaceAssistants,
  createWorkspaceAssistantsWriteClient,
  createWorkspaceSkillInstaller,
  LocalSkillStore,
  listOwnSkills,
  type MaterialSync,
  materialPickerTitles,
  PlivexManagedSkillStore,
  personalSkillsFolder,
  registerAssistantUploadIpc,
  registerCurrentWorkspaceIpcHandlers,
  registerLocalSkillHandlers,
  registerMaterialPickerIpc,
  registerMaterialSyncIpc,
  registerSkillMarketIpcHandlers,
  registerWorkspaceSkillIpcHandler,
  type SkillMarketClient,
  skillZipPickerTitle,
  type WorkspaceAssistants,
  workspaceAssistantsChanged,
} from '../../skills/index.ts';
import type { AppServices } from '../app-services.ts';
import { ravkHomePath } from '../paths.ts';
import { connectorPollInterval } from './connectors.ts';
import type { Library } from './library.ts';

/** How long the agent may take to hand out one of its assistants. */
const HARNESS_PATIENCE_MS = 15_000;

export interface Skills {
  readonly assistants: WorkspaceAssistants;
  /** Copies of cloud files for assistants to work from. */
  readonly materials: MaterialSync;
}

/** What the agent can learn, and what colleagues share. */
export function startSkills(services: AppServices, library: Library): Skills {
  const assistants = startWorkspaceAssistants(services);
  startMaterialPicker(services);
  startPersonalSkills(services);
  startProjectView(services);
  const market = startSkillMarket(services, assistants);
  const materials = startMaterialSync(services, library);
  startAssistantUpload(services, { library, assistants, market });
  return { assistants, materials };
}

const warn: Log = (line) => console.warn(line);

/** What people bring themselves, beside what comes with the app. */
function startPersonalSkills(services: AppServices): void {
  const { platform, harness, window, requests } = services;
  const builtinSkillsDir = join(platform.application.resourcesDirectory, 'skills');
  harness.addServices(() => ({ builtinSkillsDir }));
  registerLocalSkillHandlers({
    requests,
    store: new LocalSkillStore(ravkHomePath(services), warn),
    async pickZip() {
      const title = skillZipPickerTitle[services.locale()];
      const filter = { name: 'Skill ZIP', ending: 'zip' };
      const owner = window.current;
      const chosen = owner && (await platform.dialogs.pick({ kind: 'file', title, filter }, owner));
      return chosen?.[0];
    },
    log: warn,
  });
}

/** What the agent reads of the project that is open. */
function startProjectView(services: AppServices): void {
  const { platform, requests } = services;
  const resolveWorkspace = createHarnessWorkspaceResolver(ravkHomePath(services));
  registerCurrentWorkspaceIpcHandlers({ requests, platform, resolveWorkspace, log: warn });
}

interface SkillMarket {
  readonly client: SkillMarketClient;
  /** What is installed from there. */
  readonly store: PlivexManagedSkillStore;
}

/** What people install, and what their colleagues' assistants bring along. */
function startSkillMarket(services: AppServices, assistants: WorkspaceAssistants): SkillMarket {
  const { platform, environment, account, window, requests } = services;
  const { appOrigin } = environment.auth;
  const harnessHome = ravkHomePath(services);
  const market = {
    client: createSkillMarketClient({
      appOrigin,
      session: account.session,
      request: platform.request,
    }),
    store: new PlivexManagedSkillStore(harnessHome),
    log: warn,
  };
  registerSkillMarketIpcHandlers({ ...market, requests });
  const installer = createWorkspaceSkillInstaller({
    ...market,
    readAssistants: assistants.read,
    async ownSkillNames() {
      const own = await listOwnSkills(personalSkillsFolder(harnessHome), { log: warn });
      return new Set(own.keys());
    },
    onInstalled: (names) => window.push(workspaceAssistantsChanged, { kind: 'skills', names }),
  });
  registerWorkspaceSkillIpcHandler(requests, installer);
  return market;
}

/** The list of them is fetched behind this, however slow the network. */
function startWorkspaceAssistants(services: AppServices): WorkspaceAssistants {
  const { platform, environment, account, window, quitSteps, log } = services;
  const { request, application } = platform;
  const { session } = account;
  const { appOrigin } = environment.auth;
  /** From the moment when somebody signs out until their session has ended. */
  let leaving = false;

  const assistants = createWorkspaceAssistants({
    userData: services.userData,
    appOrigin,
    getAccessToken: session.getAccessToken,
    getSignedInUserId: () => (leaving ? null : signedInUserId(session)),
    getOrganizationId: session.getOrganizationId,
    getWorkspaceSlug: () => fetchWorkspace({ appOrigin, session, request }),
    request,
    pollIntervalMs: connectorPollInterval(services).intervalMs,
    logger: (line) => log(`[assistants] ${line}`),
    onChanged: () => window.push(workspaceAssistantsChanged, { kind: 'list' }),
  });
  account.addSessionListener({
    signOutStep: 'removing the workspace assistants',
    async onSignIn() {
      await assistants.refresh();
    },
    onSigningOut() {
      leaving = true;
      return assistants.clearForSignOut();
    },
    async onSignedOut() {
      leaving = false;
    },
  });
  quitSteps.synchronous.push(
    application.onResume(() => void assistants.refresh()),
    assistants.stop,
  );
  void assistants.start();
  return assistants;
}

function startMaterialPicker({
  platform,
  userData,
  harness,
  window,
  requests,
  ...services
}: AppServices) {
  const secret = randomBytes(32).toString('hex');
  harness.addServices(() => ({ assistantMaterials: { secret, userData } }));
  registerMaterialPickerIpc({
    requests,
    async showPicker(kind) {
      const owner = window.current;
      const title = materialPickerTitles[kind][services.locale()];
      return owner ? platform.dialogs.pick({ kind: `${kind}s`, title }, owner) : [];
    },
    secret,
    log: services.log,
  });
}

function startMaterialSync({ requests, log }: AppServices, library: Library): MaterialSync {
  const { myFiles, teamSpace, registerCopies } = library;
  const spaces = { 'my-files': myFiles.materials, 'team-space': teamSpace.materials };
  const materials = createMaterialSync({ spaces, log });
  registerMaterialSyncIpc({ requests, sync: materials.sync });
  registerCopies(materials);
  return materials;
}

function startAssistantUpload(
  services: AppServices,
  parts: Pick<Skills, 'assistants'> & { readonly library: Library; readonly market: SkillMarket },
): void {
  const { assistants, market } = parts;
  const { myFiles, teamSpace } = parts.library;
  const { platform, environment, account, harness, requests, log } = services;
  const { appOrigin } = environment.auth;
  const { session } = account;
  const access = { appOrigin, session, request: platform.request };
  const uploadLog: Log = (line) => log(`[assistant-upload] ${line}`);
  const askHarness = createHarnessApi({ ...harness.access, timeoutMs: HARNESS_PATIENCE_MS });
  const upload = createAssistantUpload({
    readRecord: createHarnessRecordReader(askHarness),
    skills: createSkillSources({
      ownRoot: personalSkillsFolder(ravkHomePath(services)),
      store: market.store,
      log: uploadLog,
    }),
    links: createUploadLinks(services.userData, uploadLog),
    client: createWorkspaceAssistantsWriteClient(access),
    publish: createSkillPublishClient(access),
    market: market.client,
    materials: { teamSpace, myFiles: myFiles.materials },
    session,
    // A server on this computer needs no network.
    isOnline: () => isLoopbackAddress(new URL(appOrigin).hostname) || platform.isOnline(),
    refreshWorkspace: assistants.refresh,
    readWorkspaceAssistants: assistants.read,
    log: uploadLog,
  });
  registerAssistantUploadIpc(requests, upload);
}
