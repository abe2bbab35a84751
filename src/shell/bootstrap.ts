import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isInstalledNonDevelopment } from '../common/environment.ts';
import { exists } from '../common/files.ts';
import { startAgentBrowser } from './agent-browser.ts';
import { type Basics, createBasics } from './basics.ts';
import { whatsNewRequests } from './channels.ts';
import { startConnectors } from './connectors.ts';
import type { AppContext } from './context.ts';
import { startHarnessBridges } from './harness-bridges.ts';
import { launchRootPath } from './harness-launch.ts';
import { startMenus } from './menus/menus.ts';
import { ensureTray } from './menus/tray.ts';
import { harnessThemePreference, ravkHomePath } from './preferences.ts';
import { registerShellRequests } from './shell-requests.ts';
import { createWhatsNewService } from './whats-new.ts';

/**
 * Starts every long-lived service once, each with its end beside it, and settles when a person is
 * at work, has signed in, has failed to get there, or has gone. The browser may still be on its way:
 * the window then comes up with whatever belongs there.
 */
export async function bootstrap(app: AppContext): Promise<void> {
  const { platform, environment, account, harness, quitSteps } = app;

  const freshInstall = !(await exists(ravkHomePath(app)));
  await mkdir(launchRootPath(app), { recursive: true });
  platform.theme.setSource(harnessThemePreference(app));
  ensureTray(app);
  quitSteps.atOnce.push(() => app.desktopStorageManager.flushSync());
  // Before the harness: a launch that ends leaves the question open.
  quitSteps.together.push(app.webImport.stop, harness.stop);
  account.restore();

  const basics = createBasics(app);
  registerShellRequests(app, basics.requests);
  // Before all that waits for a server: the person has the window before them already.
  startMenus(app, basics);
  app.updates.register(basics);
  await startWhatsNew(app, basics, freshInstall);
  await account.start(basics);
  await startAgentBrowser(app, basics);
  app.notifications.register(basics);
  await startHarnessBridges(app, basics);
  await startConnectors(app, basics);
  app.servicesStand.resolve();

  if (account.wall.admitted) await harness.launch();
  else await account.signInGate.openSignInGate();

  if (isInstalledNonDevelopment(platform.application.packaged, environment.name)) {
    app.updates.start();
  }
}

async function startWhatsNew(
  { platform }: AppContext,
  { userData, requests, log }: Basics,
  freshInstall: boolean,
): Promise<void> {
  const whatsNew = createWhatsNewService({
    appVersion: platform.application.version,
    directory: join(platform.application.resourcesDirectory, 'whats-new'),
    statePath: join(userData, 'whats-new.json'),
    log: (line) => log(`[whats-new] ${line}`),
  });
  if (freshInstall) await whatsNew.seedFreshInstall();
  requests.handle(whatsNewRequests.read, whatsNew.read);
  requests.handle(whatsNewRequests.acknowledge, ([version]) => whatsNew.acknowledge(version));
}
