import type { Library } from '../../library/index.ts';
import { registerSkills, type Skills } from '../../skills/index.ts';
import type { AppServices } from '../app-services.ts';
import { ravkHomePath } from '../paths.ts';
import { createFilePicker } from '../window/file-picker.ts';
import { connectorPollInterval } from './connectors.ts';

/** Starts the user's skills, the skill market, and the workspace's assistants. */
export function startSkills(services: AppServices, library: Library): Skills {
  const { platform, environment, account, harness, window, quitSteps } = services;
  const skills = registerSkills({
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    platform,
    userData: services.userData,
    harness: harness.access,
    harnessHome: ravkHomePath(services),
    library,
    requests: services.requests,
    push: window.push,
    pickFiles: createFilePicker(services),
    pollIntervalMs: connectorPollInterval(services).intervalMs,
    log: services.log,
  });
  const { assistants, materials } = skills;
  library.registerCopies(materials);
  harness.addServices(() => skills.harnessServices);
  account.addSessionListener(skills.sessionListener);
  quitSteps.synchronous.push(
    platform.application.onResume(() => void assistants.refresh()),
    assistants.stop,
  );
  void assistants.start();
  return skills;
}
