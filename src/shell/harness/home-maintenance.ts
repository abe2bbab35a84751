import { describeError } from '../../common/errors.ts';
import {
  describePreUpgradeBackupFailure,
  ensureProfilePnpmShim,
  prepareHarnessHome,
  runProfileStartupMaintenance,
} from '../../harness/index.ts';
import type { CoreServices } from '../core-services.ts';
import type { AutomationMigrationNotice } from '../page-api.ts';
import { ravkHomePath } from '../paths.ts';
import { locateInstallation } from '../process/installation.ts';
import type { WebImport } from '../web-import/web-import.ts';
import { splashPage } from '../window/window-content.ts';
import { auditInstalledLaunchAgents } from './launch-agents.ts';

export interface HomeMaintenance {
  /** Message for the user if the harness must not start in this home. */
  readonly refusal?: string;
  readonly automationMigration: AutomationMigrationNotice;
}

/**
 * Prepares the harness's home for a launch, while no harness runs: import, backup, migration and
 * profile.
 */
export async function maintainHarnessHome(
  core: CoreServices,
  webImport: WebImport,
  { background, signal }: { readonly background: boolean; readonly signal: AbortSignal },
): Promise<HomeMaintenance> {
  // During a sign-in, the sign-in itself asks the import question.
  if (!background) await webImport.maybeImportWebHome(signal);
  const showProgress = (progress: 'starting' | 'backing-up') =>
    core.windowContent.put('launch', splashPage(core, progress));
  const { backup, migration } = await prepareHarnessHome({
    userData: core.userData,
    note: core.log,
    signal,
    onCopying: () => showProgress('backing-up'),
  });
  if (backup.outcome === 'backed-up') showProgress('starting');
  const automationMigration = { retryPending: migration?.outcome === 'failed' };
  if (backup.outcome === 'failed') {
    const refusal = describePreUpgradeBackupFailure(backup, core.locale());
    return { refusal, automationMigration };
  }
  if (!backup.launchAllowed) return { automationMigration };
  await runProfileStartupMaintenance({
    ravkHome: ravkHomePath(core),
    note: core.log,
    preparePnpmShim: () => writeCommandShims(core),
  });
  // The audit can take long on macOS, and the harness does not depend on it.
  auditInstalledLaunchAgents(core).then(
    () => core.log('[desktop] LaunchAgent audit done'),
    (error) => core.log(`[desktop] LaunchAgent audit failed: ${describeError(error)}`),
  );
  return { automationMigration };
}

/**
 * Writes commands that let the harness install packages with the Node.js and pnpm that ship with
 * the app.
 */
function writeCommandShims(core: CoreServices): Promise<unknown> {
  const { nodeExecutablePath, pnpmEntryPath } = locateInstallation(core.platform);
  return ensureProfilePnpmShim({
    ravkHome: ravkHomePath(core),
    nodeExecutablePath,
    pnpmEntryPath,
  });
}
