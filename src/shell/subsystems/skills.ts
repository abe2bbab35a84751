import { randomBytes } from 'node:crypto';
import { askForWorkspace, signedInUserId } from '../../account/index.ts';
import {
  createWorkspaceAssistants,
  materialPickerTitles,
  registerMaterialPickerIpc,
  type WorkspaceAssistants,
  workspaceAssistantsChanged,
} from '../../skills/index.ts';
import type { House } from '../house.ts';
import { connectorPollInterval } from './connectors.ts';

export interface Skills {
  readonly assistants: WorkspaceAssistants;
}

/** What the agent can learn, and what colleagues share. */
export function startSkills(house: House): Skills {
  const assistants = startWorkspaceAssistants(house);
  startMaterialPicker(house);
  return { assistants };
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
