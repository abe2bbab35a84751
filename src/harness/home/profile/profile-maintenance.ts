import { describeError } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { ensureStoreDirPinned, migrateProfileNpmrc } from './package-store.ts';
import { reportProfileConsistency } from './profile-consistency.ts';

export interface ProfileMaintenanceOptions {
  readonly ravkHome: string;
  readonly note: Log;
  /** Creates the commands that the harness needs to install packages. */
  readonly preparePnpmShim: (ravkHome: string) => Promise<unknown>;
}

/**
 * Prepares the profile for the current version of the package installer. Never rejects. Launch
 * without waiting for the report, which reads every installed package.
 */
export async function runProfileStartupMaintenance(
  options: ProfileMaintenanceOptions,
): Promise<{ readonly consistencyReport: Promise<void> }> {
  const { ravkHome, note, preparePnpmShim } = options;
  try {
    // This comes first, because no package can be installed without these commands.
    await preparePnpmShim(ravkHome);
    if (await migrateProfileNpmrc(ravkHome)) note("[desktop] updated the profile's .npmrc");
    const store = await ensureStoreDirPinned(ravkHome);
    if (store !== undefined) note(`[desktop] pinned the profile's pnpm store: ${store}`);
  } catch (error) {
    const message = describeError(error);
    note(`[desktop] profile package store preparation failed; the launch goes on: ${message}`);
  }
  return { consistencyReport: reportProfileConsistency(ravkHome, note) };
}
