import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { resolveUpdateEndpoints } from '../../common/environment.ts';
import type { Log } from '../../common/log.ts';
import {
  createFullInstaller,
  createUpdateLog,
  createUpdateManager,
  openUpdateDialog,
  registerUpdateRequests,
  scheduleUpdateChecks,
  updateStatusChanged,
} from '../../updates/index.ts';
import type { AppServices } from '../app-services.ts';
import { quarantineInstalledLaunchAgentsForUpdate } from '../harness/launch-agents.ts';
import { stopEverything } from '../process/quit.ts';

/** Updates of the app itself. */
export interface Updates {
  /** Starts to check for updates regularly, if this build supports them. */
  schedule(): void;
  /**
   * Checks for updates because the user asked for it in a menu. Shows the window with the update
   * dialog.
   */
  checkForUpdatesFromMenu(): Promise<void>;
}

const LOG_LIMIT_MS = 1000;

/** Starts the updates. Reports an installation that the last run did not finish. */
export function startUpdates(services: AppServices): Updates {
  const { platform, window, requests, locale, quitSteps } = services;
  const { application, presentedSystem: system, updater } = platform;
  const log = createUpdateLog(services.log);
  const source = updateSource(services);

  const fullInstaller = createFullInstaller({
    endpoints: typeof source === 'string' ? undefined : source,
    system,
    locale,
    openExternal: platform.openExternal,
    async showMessage(message) {
      // A message about the last run waits until the window is visible.
      await window.shown;
      return platform.dialogs.showMessage(message, window.current);
    },
    log,
  });
  const manager = createUpdateManager({
    source,
    system,
    currentVersion: application.version,
    updater,
    request: platform.request,
    recordPath: join(services.userData, 'update-install-interrupted.json'),
    publish(status) {
      window.push(updateStatusChanged, status);
      return window.current ? 1 : 0;
    },
    prepare: () => prepareUpdateInstall(services),
    relaunch: () => void relaunchApp(services),
    onQuitRequested: application.onQuitRequested,
    showRecovery: () => void fullInstaller.showWindowsUpdateRecovery(),
    log,
  });

  registerUpdateRequests({ requests, manager, fullInstaller });
  manager.restoreInterruptedInstall();
  void updater.removeStaged();
  void removeLegacySkippedVersion(services, log);

  return Object.freeze<Updates>({
    schedule() {
      if (typeof source === 'string') {
        void manager.checkForUpdates();
        return;
      }
      const stopUpdateManager = scheduleUpdateChecks({
        check: () => void manager.checkForUpdates(),
        lastCheckedAt: () => manager.lastCheckedAt,
        onResume: application.onResume,
        pace: updater.pace,
      });
      quitSteps.synchronous.push(stopUpdateManager);
    },
    async checkForUpdatesFromMenu() {
      window.raise('user');
      const check = manager.checkForUpdates(true);
      // The page already knows that the check runs, so its dialog opens with it.
      window.push(openUpdateDialog);
      await check;
    },
  });
}

/** Returns the source of updates, or the reason why this build has none. */
function updateSource({ platform, environment }: AppServices) {
  const { updateOrigin } = environment;
  if (updateOrigin === null) return 'no-update-origin';
  const installed = platform.application.packaged && platform.presentedSystem !== 'linux';
  return installed ? resolveUpdateEndpoints(updateOrigin) : 'not-installed-build';
}

/**
 * Stops everything except the app's process. A quit request is held back meanwhile. The installer's
 * own request comes later and passes.
 */
async function prepareUpdateInstall(services: AppServices): Promise<void> {
  services.window.hide();
  await stopEverything(services);
  await quarantineInstalledLaunchAgentsForUpdate(services);
  services.crashCapture?.markCleanExit();
  services.quitSteps.done = true;
}

async function relaunchApp({ platform, logFile }: AppServices): Promise<void> {
  await Promise.race([logFile.flush().catch(() => {}), delay(LOG_LIMIT_MS)]);
  platform.application.relaunch();
  platform.application.exit(0);
}

/** Removes the record of a skipped version, which earlier versions of the app wrote. */
async function removeLegacySkippedVersion({ userData }: AppServices, log: Log): Promise<void> {
  try {
    await rm(join(userData, 'update-skip.json'));
  } catch {
    return;
  }
  log('removed the skipped-version file left by an earlier release; it no longer applies');
}
