import { isInstalledNonDevelopment } from '../common/environment.ts';
import { ensureFolder, exists } from '../common/files.ts';
import type { App } from './app-services.ts';
import { createDiagnostics } from './diagnostics/diagnostics.ts';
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
import { startHarnessServers } from './subsystems/harness-servers.ts';
import { startLibrary } from './subsystems/library.ts';
import { startSkills } from './subsystems/skills.ts';
import { startUpdates } from './subsystems/updates.ts';
import { startWhatsNew } from './versions/whats-new.ts';

/**
 * Starts every long-lived service once and registers its stop next to it. Settles when the user has
 * the agent's page, or when the sign-in or the launch has failed or was abandoned. The browser may
 * still be starting: the window then opens with the page that is due.
 */
export async function bootstrap(app: App): Promise<void> {
  const { services } = app;
  const { platform, environment, wall, harness, account } = services;

  const freshInstall = !(await exists(ravkHomePath(services)));
  await ensureFolder(launchRootPath(services));
  platform.theme.setSource(harnessThemePreference(services));
  ensureTray(services);
  account.restore();

  const diagnostics = createDiagnostics(services);
  registerShellRequests(app, diagnostics);
  const updates = startUpdates(services);
  // Comes before anything that waits for a server, because the window may be open already.
  startMenus(services, { updates, diagnostics });
  await startWhatsNew(services, freshInstall);
  const modelsLoaded = account.start();
  // Prepares the harness's home while the services start. The harness itself starts after them.
  const launch = wall.admitted ? harness.launch() : undefined;
  // Awaited below, unless a service fails to start before that.
  launch?.catch(() => {});
  const agentBrowser = await startAgentBrowser(services);
  const { openSession } = startAgentNotifications(services);
  await startChrome(services, { agentBrowser, openSession });
  const library = startLibrary(services);
  await startHarnessServers(services, library);
  const { assistants, materials } = startSkills(services, library);
  await startFeishuBot(services, materials);
  await startConnectors(services, { onManualRefresh: () => void assistants.refresh() });
  startCloudSpace(services);
  // Only the harness needs the models.
  await modelsLoaded;
  services.servicesReady.resolve();

  account.guardSession();
  if (wall.admitted) {
    await (launch ?? harness.launch());
  } else {
    // The session has ended during the start. The sign-in page begins a launch of its own.
    if (launch) await harness.stop();
    await account.signInGate.openSignInGate();
  }

  if (isInstalledNonDevelopment(platform.application.packaged, environment.name)) {
    updates.schedule();
  }
}
