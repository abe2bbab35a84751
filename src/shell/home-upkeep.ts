import { describeError } from '../common/errors.ts';
import {
  describePreUpgradeBackupFailure,
  ensureProfilePnpmShim,
  prepareHarnessHome,
  runProfileStartupMaintenance,
} from '../harness/index.ts';
import type { AutomationMigrationNotice } from './channels.ts';
import type { AppContext } from './context.ts';
import { locateInstallation } from './installation.ts';
import { auditInstalledLaunchAgents } from './launch-agents.ts';
import { harnessLocale, ravkHomePath } from './preferences.ts';

export interface HomeUpkeep {
  /** Why no harness may start in this home, for the person who waits for it. */
  readonly refusal?: string;
  readonly automationMigration: AutomationMigrationNotice;
}

/** All that the harness's home needs before a launch, while nothing runs in it. */
export async function maintainHome(
  app: AppContext,
  { background, signal }: { readonly background: boolean; readonly signal: AbortSignal },
): Promise<HomeUpkeep> {
  if (!background) await offerWebImport(app, signal);
  const userData = app.platform.application.path('userData');
  const { backup, migration } = await prepareHarnessHome({ userData, note: app.log, signal });
  const automationMigration = { retryPending: migration?.outcome === 'failed' };
  if (backup.outcome === 'failed') {
    const refusal = describePreUpgradeBackupFailure(backup, harnessLocale(app));
    return { refusal, automationMigration };
  }
  if (!backup.launchAllowed) return { automationMigration };
  await runProfileStartupMaintenance({
    ravkHome: ravkHomePath(app),
    note: app.log,
    preparePnpmShim: () => writeCommandShims(app),
  });
  // macOS takes its time to answer, and the harness does not depend on it.
  auditInstalledLaunchAgents(app).then(
    () => app.log('[desktop] LaunchAgent audit done'),
    (error) => app.log(`[desktop] LaunchAgent audit failed: ${describeError(error)}`),
  );
  return { automationMigration };
}

/** Behind the sign-in page nobody can be asked; there the question came before it. */
async function offerWebImport(app: AppContext, signal: AbortSignal): Promise<void> {
  const asked = await app.webImport.maybeImportWebHome(signal);
  // A person who answered by closing the window does not want it back.
  if (asked && app.window.current && !signal.aborted) await app.window.showSplash();
}

/** The harness's package installs run on the runtime and the installer that the app ships. */
function writeCommandShims(app: AppContext): Promise<unknown> {
  const { nodeExecutablePath, pnpmEntryPath } = locateInstallation(app.platform);
  return ensureProfilePnpmShim({ ravkHome: ravkHomePath(app), nodeExecutablePath, pnpmEntryPath });
}
