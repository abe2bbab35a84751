import { describeError } from '../../common/errors.ts';
import {
  describePreUpgradeBackupFailure,
  ensureProfilePnpmShim,
  prepareHarnessHome,
  runProfileStartupMaintenance,
} from '../../harness/index.ts';
import type { AutomationMigrationNotice } from '../channels.ts';
import type { Ground } from '../ground.ts';
import { ravkHomePath } from '../paths.ts';
import { locateInstallation } from '../process/installation.ts';
import type { WebImport } from '../web-import/web-import.ts';
import { splashPage } from '../window/stage.ts';
import { auditInstalledLaunchAgents } from './launch-agents.ts';

export interface HomeUpkeep {
  /** Why no harness may start in this home, for the person who waits for it. */
  readonly refusal?: string;
  readonly automationMigration: AutomationMigrationNotice;
}

/** All that the harness's home needs before a launch, while nothing runs in it. */
export async function maintainHome(
  ground: Ground,
  webImport: WebImport,
  { background, signal }: { readonly background: boolean; readonly signal: AbortSignal },
): Promise<HomeUpkeep> {
  // Behind the sign-in page nobody can be asked; there the question came before it.
  if (!background) await webImport.maybeImportWebHome(signal);
  const say = (progress: 'starting' | 'backing-up') =>
    ground.stage.put('launch', splashPage(ground, progress));
  const { backup, migration } = await prepareHarnessHome({
    userData: ground.userData,
    note: ground.log,
    signal,
    onCopying: () => say('backing-up'),
  });
  if (backup.outcome === 'backed-up') say('starting');
  const automationMigration = { retryPending: migration?.outcome === 'failed' };
  if (backup.outcome === 'failed') {
    const refusal = describePreUpgradeBackupFailure(backup, ground.locale());
    return { refusal, automationMigration };
  }
  if (!backup.launchAllowed) return { automationMigration };
  await runProfileStartupMaintenance({
    ravkHome: ravkHomePath(ground),
    note: ground.log,
    preparePnpmShim: () => writeCommandShims(ground),
  });
  // macOS takes its time to answer, and the harness does not depend on it.
  auditInstalledLaunchAgents(ground).then(
    () => ground.log('[desktop] LaunchAgent audit done'),
    (error) => ground.log(`[desktop] LaunchAgent audit failed: ${describeError(error)}`),
  );
  return { automationMigration };
}

/** The harness's package installs run on the runtime and the installer that the app ships. */
function writeCommandShims(ground: Ground): Promise<unknown> {
  const { nodeExecutablePath, pnpmEntryPath } = locateInstallation(ground.platform);
  return ensureProfilePnpmShim({
    ravkHome: ravkHomePath(ground),
    nodeExecutablePath,
    pnpmEntryPath,
  });
}
