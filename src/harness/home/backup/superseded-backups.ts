import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { describeError } from '../../../common/errors.ts';
import { removeMovedTree, unlessMissing } from '../../../common/files.ts';
import type { Log } from '../../../common/log.ts';
import { isCompleteBackup } from './backup-records.ts';
import { backupPathOf, HARNESS_BACKUP_BASELINE } from './upgrade-backup.ts';

const SUPERSEDED_BACKUP_BASELINES = ['0.2.0', '0.2.1'];
/** Matches unfinished backups, too. */
const BACKUP_NAME = /^harness\.pre-(\d+\.\d+\.\d+)(?:\.partial)?$/;

export interface CleanupOptions {
  readonly userData: string;
  readonly note: Log;
  readonly superseded?: readonly string[];
}

/**
 * Deletes the backups for older baselines once the current one is complete. Returns their paths.
 * Never rejects. Backups that cannot be deleted are tried again at the next launch.
 */
export async function removeSupersededBackups(options: CleanupOptions): Promise<readonly string[]> {
  const { userData, superseded = SUPERSEDED_BACKUP_BASELINES } = options;
  const baseline = HARNESS_BACKUP_BASELINE;
  const note = (line: string) => options.note(`[desktop] pre-upgrade backup cleanup: ${line}`);

  const targets = (await listNames()).filter((name) => {
    const version = BACKUP_NAME.exec(name)?.[1];
    return version !== undefined && version !== baseline && superseded.includes(version);
  });
  if (targets.length === 0) return [];
  if (!(await isCurrentComplete())) {
    note(`keeping ${targets.join(', ')} until a complete backup for Harness ${baseline} exists`);
    return [];
  }
  const removed: string[] = [];
  for (const name of targets) {
    const path = join(userData, name);
    const gone = await removeMovedTree(path).then(
      () => true,
      () => false,
    );
    if (gone) {
      note(`removed ${path} (superseded by Harness ${baseline})`);
      removed.push(path);
    } else {
      note(`could not remove ${path}; will retry next launch`);
    }
  }
  return removed;

  async function listNames(): Promise<readonly string[]> {
    try {
      return (await unlessMissing(readdir(userData))) ?? [];
    } catch (error) {
      note(`could not list ${userData}: ${describeError(error)}`);
      return [];
    }
  }

  async function isCurrentComplete(): Promise<boolean> {
    const current = backupPathOf(userData, baseline);
    try {
      return await isCompleteBackup(current, baseline);
    } catch (error) {
      note(`could not verify ${current}: ${describeError(error)}`);
      return false;
    }
  }
}
