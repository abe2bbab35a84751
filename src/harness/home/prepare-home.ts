import { join } from 'node:path';
import {
  type AutomationMigrationResult,
  migrateAutomationStorage,
} from './automation/automation-migration.ts';
import { removeSupersededBackups } from './backup/superseded-backups.ts';
import {
  ensurePreUpgradeBackup,
  type PreUpgradeBackupOptions,
  type PreUpgradeBackupResult,
} from './backup/upgrade-backup.ts';

export interface HarnessHomePreparation {
  readonly backup: PreUpgradeBackupResult;
  /** Undefined if the backup stopped the launch. */
  readonly migration?: AutomationMigrationResult;
}

/**
 * Backs up the home and converts it to the current format. Call before every launch. Never rejects.
 */
export async function prepareHarnessHome(
  options: PreUpgradeBackupOptions,
): Promise<HarnessHomePreparation> {
  const { userData, note } = options;
  const backup = await ensurePreUpgradeBackup(options);
  if (!backup.launchAllowed) return { backup };
  await removeSupersededBackups(options);
  const migration = await migrateAutomationStorage({ ravkHome: join(userData, 'harness'), note });
  return { backup, migration };
}
