import { describeError } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { ensureStoreDirPinned, migrateProfileNpmrc } from './package-store.ts';
import { reportProfileConsistency } from './profile-consistency.ts';

export interface ProfileMaintenanceOptions {
  readonly ravkHome: string;
  readonly note: Log;
  /** Gives the harness the commands that its package installs run. */
  readonly preparePnpmShim: (ravkHome: string) => Promise<unknown>;
}

/**
 * Lets the harness install packages in its profile as the installer of this version wants it. Never
 * rejects, and no launch waits for the report, which reads every installed package.
 */
export async function runProfileStartupMaintenance(
  options: ProfileMaintenanceOptions,
): Promise<{ readonly consistencyReport: Promise<void> }> {
  const { ravkHome, note, preparePnpmShim } = options;
  try {
    // First: without these commands no install runs, whatever is wrong with the settings.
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
