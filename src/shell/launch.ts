import { join } from 'node:path';
import { describeError } from '../common/errors.ts';
import { ensureProfilePnpmShim, type HarnessRuntime } from '../harness/index.ts';
import type { AppContext } from './context.ts';
import { locateInstallation } from './installation.ts';
import { showSplash } from './main-window.ts';
import { ravkHomePath } from './preferences.ts';

export interface LaunchOptions {
  /** Behind the sign-in page: no splash, and not stopped by the sign-in wall. */
  readonly background?: boolean;
}

/** The only way to a running harness. One launch at a time: a later caller joins the one that runs. */
export function launchHarness(app: AppContext, options: LaunchOptions = {}): Promise<void> {
  const background = options.background === true;
  if (!background && !app.signInWall.allows('start Harness')) return Promise.resolve();
  if (app.harnessLaunchOperation) return app.harnessLaunchOperation;
  const operation = runLaunch(app, background).finally(() => {
    app.harnessLaunchOperation = undefined;
  });
  app.harnessLaunchOperation = operation;
  return operation;
}

/** Whether a launch has to end before it starts a harness that nobody wants any more. */
function mustStandDown(app: AppContext, background: boolean): boolean {
  return app.quitting || (background ? app.harnessPrewarmAbandoned : !app.signInWall.admitted);
}

async function runLaunch(app: AppContext, background: boolean): Promise<void> {
  const runtime = requireRuntime(app);
  runtime.beginLaunch(background ? 'web profile (pre-warm)' : 'web profile');
  if (!background) {
    await showSplash(app);
    app.log('[desktop] splash shown');
  }
  await runtime.stop();
  if (mustStandDown(app, background)) return;

  app.log('[desktop] previous Harness stopped; starting profile maintenance');
  await writeCommandShims(app);
  app.log('[desktop] profile maintenance done');
  app.desktopStorageManager.switchProfile(webProfilePath(app));
  if (mustStandDown(app, background)) return;
  await runtime.start(launchRootPath(app));
}

/** For everything that runs only once the start is through. */
export function requireRuntime(app: AppContext): HarnessRuntime {
  if (!app.runtime) throw new Error('The harness was asked for before its runtime exists.');
  return app.runtime;
}

/** The harness's package installs run on the runtime and the installer that the app ships. */
async function writeCommandShims(app: AppContext): Promise<void> {
  const { nodeExecutablePath, pnpmEntryPath } = locateInstallation(app.platform);
  try {
    await ensureProfilePnpmShim({ ravkHome: ravkHomePath(app), nodeExecutablePath, pnpmEntryPath });
  } catch (error) {
    app.log(`[desktop] the package installer could not be prepared: ${describeError(error)}`);
  }
}

export function launchRootPath({ platform }: Pick<AppContext, 'platform'>): string {
  return join(platform.application.path('userData'), 'launch-root');
}

export function webProfilePath(app: Pick<AppContext, 'platform'>): string {
  return join(ravkHomePath(app), 'profiles', 'web');
}

export async function restartHarness(app: AppContext): Promise<void> {
  if (app.signInWall.admitted) app.startupFailurePage.dismiss();
  await launchHarness(app);
}

/** A launch for somebody who is not signed in yet, remembered so that it can be abandoned. */
export function prewarmHarness(app: AppContext): Promise<void> {
  app.harnessPrewarmAbandoned = false;
  const operation = launchHarness(app, { background: true });
  app.harnessPrewarmOperation = operation;
  return operation;
}

/** Gives the remembered launch to the sign-in that waits for it. */
export function takePrewarm(app: AppContext): Promise<void> | undefined {
  const operation = app.harnessPrewarmOperation;
  app.harnessPrewarmOperation = undefined;
  return operation;
}

/** The failure page's retry while nobody is signed in. */
export async function relaunchBehindTheWall(app: AppContext): Promise<void> {
  const operation = prewarmHarness(app);
  await operation;
  if (app.harnessPrewarmOperation === operation) app.harnessPrewarmOperation = undefined;
}

/**
 * The first stop ends a harness that runs or starts; the launch then stands down at its next check.
 * The second ends whatever it had started before it noticed.
 */
export async function abandonPrewarmedHarness(app: AppContext): Promise<void> {
  const operation = app.harnessPrewarmOperation;
  if (!operation) return;
  app.harnessPrewarmOperation = undefined;
  app.harnessPrewarmAbandoned = true;
  app.log('[desktop] stopping the pre-warmed Harness');
  await stopAroundLaunch(app, operation);
}

export async function stopHarnessBehindTheWall(app: AppContext): Promise<void> {
  await abandonPrewarmedHarness(app);
  await stopAroundLaunch(app, app.harnessLaunchOperation);
}

async function stopAroundLaunch(app: AppContext, launch: Promise<void> | undefined): Promise<void> {
  await app.runtime?.stop();
  if (!launch) return;
  await launch.catch(() => {});
  await app.runtime?.stop();
}

export function raiseSignInWall(app: AppContext): void {
  app.signInWall.raise();
  app.startupFailurePage.dismiss();
}
