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

/** New versions of the app itself. */
export interface Updates {
  /** From now on looks for new versions from time to time, in a build that takes any. */
  schedule(): void;
  /** For a person who asks outside the page: brings the window forward, with the dialog on the check. */
  checkForUpdatesFromMenu(): Promise<void>;
}

const LOG_LIMIT_MS = 1000;

/** Tells of an install that the last run began and did not finish. */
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
      // A start that has something to tell comes to that before there is a window.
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
    fetch: platform.fetch,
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
      // The page has been told that it runs, so the dialog opens on it.
      window.push(openUpdateDialog);
      await check;
    },
  });
}

/** Where new versions come from, or why there are none for this build. */
function updateSource({ platform, environment }: AppServices) {
  const { updateOrigin } = environment;
  if (updateOrigin === null) return 'no-update-origin';
  const installed = platform.application.packaged && platform.presentedSystem !== 'linux';
  return installed ? resolveUpdateEndpoints(updateOrigin) : 'not-installed-build';
}

/**
 * Stops the app but for its process. A quit that comes meanwhile is held back, and the installer's,
 * which comes after, passes at once.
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

/** Earlier versions let people skip one. Nothing reads that any more. */
async function removeLegacySkippedVersion({ userData }: AppServices, log: Log): Promise<void> {
  try {
    await rm(join(userData, 'update-skip.json'));
  } catch {
    return;
  }
  log('removed the skipped-version file left by an earlier release; it no longer applies');
}
