import { mkdir } from 'node:fs/promises';
import { isInstalledNonDevelopment } from '../common/environment.ts';
import { createBasics } from './basics.ts';
import { startConnectors } from './connectors.ts';
import type { AppContext } from './context.ts';
import { showUnexpectedError } from './errors.ts';
import { startHarnessBridges } from './harness-bridges.ts';
import { launchRootPath } from './harness-launch.ts';
import { harnessThemePreference } from './preferences.ts';
import { registerShellRequests } from './shell-requests.ts';

/**
 * Starts every long-lived service once, each with its end beside it, and settles when a person is
 * at work, has signed in, has failed to get there, or has gone.
 */
export async function bootstrap(app: AppContext): Promise<void> {
  const { platform, environment, account, harness, window, quitSteps } = app;

  await mkdir(launchRootPath(app), { recursive: true });
  platform.theme.setSource(harnessThemePreference(app));
  quitSteps.atOnce.push(() => app.desktopStorageManager.flushSync());
  // Before the harness: a launch that ends leaves the question open.
  quitSteps.together.push(app.webImport.stop, harness.stop);
  window.create();
  account.restore();
  // What follows may wait for servers that never answer, and nobody should look at nothing.
  if (account.wall.admitted) {
    void window.showSplash().catch((error) => showUnexpectedError(app, error));
  }

  const basics = createBasics(app);
  registerShellRequests(app, basics.requests);
  app.updates.register(basics);
  await account.start(basics);
  await startHarnessBridges(app, basics);
  await startConnectors(app, basics);

  if (account.wall.admitted) await harness.launch();
  else await account.signInGate.openSignInGate();

  if (isInstalledNonDevelopment(platform.application.packaged, environment.name)) {
    app.updates.start();
  }
}
