import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  gatewayBrokerConnection,
  registerAccountRequests,
  signedOutNotice,
  startGatewayBroker,
  startSessionGuard,
  watchSessionDuringBoot,
} from '../account/index.ts';
import {
  HarnessRuntime,
  type HarnessSnapshot,
  harnessHostExecutable,
  prewarmShellEnvironment,
} from '../harness/index.ts';
import type { AppContext } from './context.ts';
import { showUnexpectedError } from './errors.ts';
import { locateInstallation } from './installation.ts';
import {
  launchHarness,
  launchRootPath,
  raiseSignInWall,
  stopHarnessBehindTheWall,
} from './launch.ts';
import { createWindow, openHarness, showSplash } from './main-window.ts';
import { createPageRequestRegistry } from './page-requests.ts';
import { harnessLocale, harnessThemePreference, ravkHomePath } from './preferences.ts';
import type { QuitSteps } from './quit.ts';
import { registerShellRequests } from './shell-requests.ts';
import { smokeLaunchUrlFile, writeSmokeLaunchUrl } from './smoke-file.ts';
import { classifyRuntimeFailure } from './startup-failure.ts';

/**
 * Starts every long-lived service once, each with its end beside it, and settles when a person is
 * at work, has failed to get there, or has gone.
 */
export async function bootstrap(app: AppContext, quitSteps: QuitSteps): Promise<void> {
  const { platform, sessionManager: session, signInWall, log } = app;

  await mkdir(launchRootPath(app), { recursive: true });
  platform.theme.setSource(harnessThemePreference(app));
  quitSteps.atOnce.push(() => app.desktopStorageManager.flushSync());
  createWindow(app);

  const signedIn = session.restore().status === 'signed-in';
  if (!signedIn) signInWall.raise();
  const sessionLog = (line: string) => log(`[desktop] session: ${line}`);
  const endBootWatch = watchSessionDuringBoot({
    session,
    raiseWall: () => raiseSignInWall(app),
    log: sessionLog,
  });
  // What follows may wait for servers that never answer, and nobody should look at nothing.
  if (signedIn) void showSplash(app).catch((error) => showUnexpectedError(app, error));

  app.runtime = buildRuntime(app);
  quitSteps.together.push(() => app.runtime?.stop() ?? Promise.resolve());
  for (const line of app.deferredLogLines.splice(0)) log(line);

  const requests = createPageRequestRegistry(app);
  registerShellRequests(app, requests);
  registerAccountRequests({
    requests,
    push: (declaration, ...values) => app.mainWindow?.page.push(declaration, ...values),
    session,
    signInGate: app.signInGate,
    signOut: app.signOut,
    clipboard: platform.clipboard,
    locale: () => harnessLocale(app),
    appVersion: platform.application.version,
    log,
  });

  app.gatewayBroker = await startGatewayBroker({
    session,
    environment: app.environment,
    chosenGatewayUrl: process.env.ZAVRO_GATEWAY_URL,
    locale: () => harnessLocale(app),
    log,
  });
  quitSteps.together.push(async () => app.gatewayBroker?.stop());

  endBootWatch();
  const guard = startSessionGuard({
    session,
    isAdmitted: () => signInWall.admitted && !app.quitting && !app.signOut.running,
    steps: {
      raiseWall: () => raiseSignInWall(app),
      stopHarness: () => stopHarnessBehindTheWall(app),
      returnToGate: (reason) =>
        app.signInGate.openSignInGate({
          afterSignOut: true,
          notice: signedOutNotice(reason, harnessLocale(app)),
        }),
    },
    log: sessionLog,
  });
  app.sessionGuard = guard;
  quitSteps.atOnce.unshift(() => guard.stop());

  if (signInWall.admitted) await launchHarness(app);
  else await app.signInGate.openSignInGate();
}

function buildRuntime(app: AppContext): HarnessRuntime {
  const { platform, environment } = app;
  const { application, realSystem } = platform;
  const { nodeExecutablePath, ...installation } = locateInstallation(platform);
  return new HarnessRuntime({
    ...installation,
    hostExecutablePath: harnessHostExecutable(
      realSystem,
      nodeExecutablePath,
      application.executablePath,
    ),
    ravkHome: ravkHomePath(app),
    logPath: join(application.path('logs'), 'harness.log'),
    echoLogs: !application.packaged,
    preferredPort: environment.identity.ports.harness,
    services: () => ({ gatewayBroker: gatewayBrokerConnection(app.gatewayBroker) }),
    shellEnvironment: prewarmShellEnvironment,
    mayStart: () => !app.quitting,
    launchProcess: spawn,
    onChanged: (snapshot) => {
      void followRuntime(app, snapshot).catch((error) => showUnexpectedError(app, error));
    },
  });
}

async function followRuntime(app: AppContext, snapshot: HarnessSnapshot): Promise<void> {
  const { phase, url, authToken } = snapshot;
  if (phase === 'failed') {
    await app.startupFailurePage.show(classifyRuntimeFailure(snapshot));
    return;
  }
  if (phase !== 'ready' || !url) return;
  const smokeFile = smokeLaunchUrlFile(process.env, app.environment.name);
  if (smokeFile && authToken) writeSmokeLaunchUrl(smokeFile, url, authToken, app.log);
  await openHarness(app, url);
}
