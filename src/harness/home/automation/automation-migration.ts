import { join } from 'node:path';
import { writeFileDurably } from '../../../common/atomic-files.ts';
import { errorClassOf } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { serialize } from '../../../common/records.ts';
import { createHarnessWorkspaceResolver } from '../workspace-folders.ts';
import { type MigrationCounts, planMigration } from './automation-plan.ts';
import {
  type HarnessStorageDocument,
  MigrationError,
  type MigrationStage,
  readDocument,
} from './storage-document.ts';

export type AutomationMigrationResult =
  | { readonly outcome: 'nothing-to-do' }
  | ({ readonly outcome: 'migrated' } & MigrationCounts)
  | { readonly outcome: 'failed'; readonly stage: MigrationStage; readonly detail: string };

export interface AutomationMigrationOptions {
  readonly ravkHome: string;
  readonly note: Log;
  readonly writeFileAtomically?: (path: string, text: string) => Promise<void>;
}

/**
 * Moves the app's fields out of the schedule of an earlier harness version, into the app's own
 * store. Repeated at every launch until nothing is left to move. Never rejects.
 */
export async function migrateAutomationStorage({
  ravkHome,
  note,
  writeFileAtomically = writeFileDurably,
}: AutomationMigrationOptions): Promise<AutomationMigrationResult> {
  const resolveWorkspace = createHarnessWorkspaceResolver(ravkHome);
  const schedulePath = join(ravkHome, 'storages', 'schedule.json');
  const desktopPath = join(ravkHome, 'storages', 'desktop_automation.json');

  async function write(
    stage: MigrationStage,
    path: string,
    document: HarnessStorageDocument | undefined,
  ): Promise<void> {
    if (!document) return;
    await writeFileAtomically(path, serialize(document)).catch((error) => {
      throw new MigrationError(stage, `${document.unit.name}: ${errorClassOf(error)}`);
    });
  }

  async function migrate(): Promise<AutomationMigrationResult> {
    const schedule = await readDocument(schedulePath, 'schedule');
    if (!schedule) return { outcome: 'nothing-to-do' };
    const desktop = await readDocument(desktopPath, 'desktop_automation');
    const plan = await planMigration({ schedule, desktop, resolveWorkspace, note });
    if (!plan) return { outcome: 'nothing-to-do' };
    const { tasks, runs, journals, retargeted } = plan.counts;
    note(
      `[desktop] automation migration: moving Desk fields of ${tasks} task(s) out of the Harness 0.2.1 schedule store (${runs} run record(s), ${journals} edit journal(s), ${retargeted} new-session target(s))`,
    );
    // In this order, no data is ever missing from both files.
    await write('write-desktop', desktopPath, plan.desktop);
    await write('write-schedule', schedulePath, plan.schedule);
    note('[desktop] automation migration: done');
    return { outcome: 'migrated', ...plan.counts };
  }

  try {
    return await migrate();
  } catch (error) {
    const { stage, message } =
      error instanceof MigrationError ? error : new MigrationError('unknown', errorClassOf(error));
    note(
      `[desktop] automation migration failed at ${stage}: ${message}; the Harness 0.2.1 automation store is left as it was (automation stays unavailable until it can be migrated; the next launch tries again; the pre-upgrade backup holds a copy)`,
    );
    return { outcome: 'failed', stage, detail: message };
  }
}
