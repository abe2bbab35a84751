import { describeError } from '../../common/errors.ts';
import {
  describePreUpgradeBackupFailure,
  ensureProfilePnpmShim,
  prepareHarnessHome,
  runProfileStartupMaintenance,
} from '../../harness/index.ts';
import type { AutomationMigrationNotice } from '../channels.ts';
import type { CoreServices } from '../core-services.ts';
import { ravkHomePath } from '../paths.ts';
import { locateInstallation } from '../process/installation.ts';
import type { WebImport } from '../web-import/web-import.ts';
import { splashPage } from '../window/window-content.ts';
import { auditInstalledLaunchAgents } from './launch-agents.ts';

export interface HomeMaintenance {
  /** Why no harness may start in this home, for the person who waits for it. */
  readonly refusal?: string;
  readonly automationMigration: AutomationMigrationNotice;
}

/** All that the harness's home needs before a launch, while nothing runs in it. */
export async function maintainHarnessHome(
  core: CoreServices,
  webImport: WebImport,
  { background, signal }: { readonly background: boolean; readonly signal: AbortSignal },
): Promise<HomeMaintenance> {
  // Behind the sign-in page nobody can be asked; there the question came before it.
  if (!background) await webImport.maybeImportWebHome(signal);
  const say = (progress: 'starting' | 'backing-up') =>
    core.windowContent.put('launch', splashPage(core, progress));
  const { backup, migration } = await prepareHarnessHome({
    userData: core.userData,
    note: core.log,
    signal,
    onCopying: () => say('backing-up'),
  });
  if (backup.outcome === 'backed-up') say('starting');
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
  // macOS takes its time to answer, and the harness does not depend on it.
  auditInstalledLaunchAgents(core).then(
    () => core.log('[desktop] LaunchAgent audit done'),
    (error) => core.log(`[desktop] LaunchAgent audit failed: ${describeError(error)}`),
  );
  return { automationMigration };
}

/** The harness's package installs run on the runtime and the installer that the app ships. */
function writeCommandShims(core: CoreServices): Promise<unknown> {
  const { nodeExecutablePath, pnpmEntryPath } = locateInstallation(core.platform);
  return ensureProfilePnpmShim({
    ravkHome: ravkHomePath(core),
    nodeExecutablePath,
    pnpmEntryPath,
  });
}
