import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { askForWorkspace, signedInUserId } from '../../account/index.ts';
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
  skillZipPickerTitle,
  type WorkspaceAssistants,
  workspaceAssistantsChanged,
} from '../../skills/index.ts';
import type { House } from '../house.ts';
import { ravkHomePath } from '../preferences.ts';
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
export function startSkills(house: House, library: Library): Skills {
  const assistants = startWorkspaceAssistants(house);
  startMaterialPicker(house);
  startOwnSkills(house, assistants);
  const materials = startMaterialSync(house, library);
  startAssistantUpload(house, library, assistants);
  return { assistants, materials };
}

/** What the person's agent can do beyond its tools: by skills of theirs, of the market and of the app. */
function startOwnSkills(house: House, assistants: WorkspaceAssistants): void {
  const { platform, environment, account, harness, window, requests } = house;
  const harnessHome = ravkHomePath(house);
  const log: Log = (line) => console.warn(line);
  const builtinSkillsDir = join(platform.application.resourcesDirectory, 'skills');
  harness.provide(() => ({ builtinSkillsDir }));

  const personal = new LocalSkillStore(harnessHome, log);
  registerLocalSkillHandlers({
    requests,
    store: personal,
    async pickZip() {
      const title = skillZipPickerTitle[house.locale()];
      const filter = { name: 'Skill ZIP', ending: 'zip' };
      const owner = window.current;
      const chosen = owner && (await platform.dialogs.pick({ kind: 'file', title, filter }, owner));
      return chosen?.[0];
    },
    log,
  });

  const market = {
    client: createSkillMarketClient({
      appOrigin: environment.auth.appOrigin,
      session: account.session,
      request: platform.request,
    }),
    store: new PlivexManagedSkillStore(harnessHome),
    log,
  };
  registerSkillMarketIpcHandlers({ ...market, requests });
  const installer = createWorkspaceSkillInstaller({
    ...market,
    readAssistants: assistants.read,
    async ownSkillNames() {
      const own = await listOwnSkills(personalSkillsFolder(harnessHome), { log });
      return new Set(own.keys());
    },
    onInstalled: (names) => window.push(workspaceAssistantsChanged, { kind: 'skills', names }),
  });
  registerWorkspaceSkillIpcHandler(requests, installer);

  registerCurrentWorkspaceIpcHandlers({
    requests,
    platform,
    resolveWorkspace: createHarnessWorkspaceResolver(harnessHome),
    log,
  });
}

/** The list of them is fetched behind this, however slow the network. */
function startWorkspaceAssistants(house: House): WorkspaceAssistants {
  const { platform, environment, account, window, quitSteps, log } = house;
  const { request, application } = platform;
  const { session } = account;
  const { appOrigin } = environment.auth;
  /** From the moment when somebody signs out until their session has ended. */
  let leaving = false;

  const assistants = createWorkspaceAssistants({
    userDataDirectory: house.userData,
    appOrigin,
    getAccessToken: session.getAccessToken,
    getSignedInUserId: () => (leaving ? null : signedInUserId(session)),
    getOrganizationId: session.getOrganizationId,
    getWorkspaceSlug: () => askForWorkspace({ appOrigin, session, request }),
    request,
    pollIntervalMs: connectorPollInterval(house).intervalMs,
    logger: (line) => log(`[assistants] ${line}`),
    onChanged: () => window.push(workspaceAssistantsChanged, { kind: 'list' }),
  });
  account.accompany({
    parting: 'removing the workspace assistants',
    async enter() {
      await assistants.refresh();
    },
    leave() {
      leaving = true;
      return assistants.clearForSignOut();
    },
    async forget() {
      leaving = false;
    },
  });
  quitSteps.atOnce.push(
    application.onResume(() => void assistants.refresh()),
    assistants.stop,
  );
  void assistants.start();
  return assistants;
}

function startMaterialPicker({ platform, userData, harness, window, requests, ...house }: House) {
  const secret = randomBytes(32).toString('hex');
  harness.provide(() => ({ assistantMaterials: { secret, userData } }));
  registerMaterialPickerIpc({
    requests,
    async showPicker(kind) {
      const owner = window.current;
      const title = materialPickerTitles[kind][house.locale()];
      return owner ? platform.dialogs.pick({ kind: `${kind}s`, title }, owner) : [];
    },
    secret,
    log: house.log,
  });
}

function startMaterialSync({ requests, log }: House, library: Library): MaterialSync {
  const { myFiles, teamSpace, keepCopies } = library;
  const spaces = { 'my-files': myFiles.materials, 'team-space': teamSpace.materials };
  const materials = createMaterialSync({ spaces, log });
  registerMaterialSyncIpc({ requests, sync: materials.sync });
  keepCopies(materials);
  return materials;
}

function startAssistantUpload(
  house: House,
  { myFiles, teamSpace }: Library,
  assistants: WorkspaceAssistants,
): void {
  const { platform, environment, account, harness, requests, log } = house;
  const { appOrigin } = environment.auth;
  const { session } = account;
  const access = { appOrigin, session, request: platform.request };
  const harnessHome = ravkHomePath(house);
  const uploadLog: Log = (line) => log(`[assistant-upload] ${line}`);
  const askHarness = createHarnessApi({
    fetch: platform.fetch,
    harnessUrl: () => harness.url,
    authToken: () => harness.snapshot().authToken,
    timeoutMs: HARNESS_PATIENCE_MS,
  });
  const upload = createAssistantUpload({
    readRecord: createHarnessRecordReader(askHarness),
    skills: createSkillSources({
      ownRoot: personalSkillsFolder(harnessHome),
      store: new PlivexManagedSkillStore(harnessHome),
      log: uploadLog,
    }),
    links: createUploadLinks(house.userData, uploadLog),
    client: createWorkspaceAssistantsWriteClient(access),
    publish: createSkillPublishClient(access),
    market: createSkillMarketClient(access),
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
