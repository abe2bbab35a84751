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
  /** Absent when the backup stopped the launch. */
  readonly migration?: AutomationMigrationResult;
}

/** Lets no harness near a home before that is safe from it and in its form. Never rejects. */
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
