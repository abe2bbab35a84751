import { isInstalledNonDevelopment } from '../common/environment.ts';
import { ensureFolder, exists } from '../common/files.ts';
import { createDiagnostics } from './diagnostics/diagnostics.ts';
import type { App } from './house.ts';
import { startMenus } from './menus/menus.ts';
import { ensureTray } from './menus/tray.ts';
import { startAgentNotifications } from './notifications/notifications.ts';
import { registerShellRequests } from './page-requests.ts';
import { launchRootPath, ravkHomePath } from './paths.ts';
import { harnessThemePreference } from './preferences.ts';
import { startAgentBrowser } from './subsystems/agent-browser.ts';
import { startChrome } from './subsystems/chrome.ts';
import { startCloudSpace } from './subsystems/cloud-space.ts';
import { startConnectors } from './subsystems/connectors.ts';
import { startFeishuBot } from './subsystems/feishu-bot.ts';
import { startHarnessBridges } from './subsystems/harness-bridges.ts';
import { startLibrary } from './subsystems/library.ts';
import { startSkills } from './subsystems/skills.ts';
import { startUpdates } from './subsystems/updates.ts';
import { startWhatsNew } from './versions/whats-new.ts';

/**
 * Starts every long-lived service once, each with its end beside it, and settles when a person is
 * at work, has signed in, has failed to get there, or has gone. The browser may still be on its way:
 * the window then comes up with whatever belongs there.
 */
export async function bootstrap(app: App): Promise<void> {
  const { house } = app;
  const { platform, environment, wall, harness, account } = house;

  const freshInstall = !(await exists(ravkHomePath(house)));
  await ensureFolder(launchRootPath(house));
  platform.theme.setSource(harnessThemePreference(house));
  ensureTray(house);
  account.restore();

  const diagnostics = createDiagnostics(house);
  registerShellRequests(app, diagnostics);
  const updates = startUpdates(house);
  // Before all that waits for a server: the person has the window before them already.
  startMenus(house, { updates, diagnostics });
  await startWhatsNew(house, freshInstall);
  await account.start();
  const agentBrowser = await startAgentBrowser(house);
  const { openSession } = startAgentNotifications(house);
  await startChrome(house, { agentBrowser, openSession });
  const library = startLibrary(house);
  await startHarnessBridges(house, library);
  const { assistants, materials } = startSkills(house, library);
  await startFeishuBot(house, materials);
  await startConnectors(house, { onManualRefresh: () => void assistants.refresh() });
  startCloudSpace(house);
  house.servicesStand.resolve();

  account.guardSession();
  if (wall.admitted) await harness.launch();
  else await account.signInGate.openSignInGate();

  if (isInstalledNonDevelopment(platform.application.packaged, environment.name)) {
    updates.schedule();
  }
}
