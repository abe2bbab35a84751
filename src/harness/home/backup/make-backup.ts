import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { flushFolder, renameWithRetry } from '../../../common/atomic-files.ts';
import { FREE_SPACE_MARGIN_BYTES } from '../../../common/disk-space.ts';
import { describeError } from '../../../common/errors.ts';
import { exists, removeTree, removeTreeIfPossible } from '../../../common/files.ts';
import type { Log } from '../../../common/log.ts';
import type { CopyFile } from '../copy-file.ts';
import { type CopyPlan, copyTree, planCopy } from '../copy-tree.ts';
import { flushTree } from '../flush-tree.ts';
import { BackupStageError, runStage, stageError } from './backup-error.ts';
import { writeManifest } from './backup-records.ts';

const STAGING_SUFFIX = '.partial';

export interface MakeBackupOptions {
  readonly home: string;
  readonly backupPath: string;
  readonly baseline: string;
  readonly createdAt: string;
  readonly platform: NodeJS.Platform;
  /** Returns the free space on the disk that contains the path. */
  readonly freeBytes: (path: string) => Promise<number>;
  readonly copyFile: CopyFile;
  readonly signal: AbortSignal;
  readonly note: Log;
}

/**
 * Copies the home. The backup gets its name in the last step, so it is either complete or missing.
 * Call `discardUnfinished` first.
 */
export async function makeBackup(options: MakeBackupOptions): Promise<CopyPlan> {
  const { home, backupPath, note } = options;
  const staging = `${backupPath}${STAGING_SUFFIX}`;
  const plan = await planBackup(home);
  await checkSpace(plan, options);
  try {
    await writeBackup(staging, plan, options);
  } catch (error) {
    if (!(await removeTreeIfPossible(staging))) {
      note(`[desktop] pre-upgrade backup: could not remove ${staging}; the next launch will`);
    }
    throw error;
  }
  return plan;
}

async function planBackup(home: string): Promise<CopyPlan> {
  try {
    return await planCopy(home);
  } catch (error) {
    const { path: unreadable = home }: NodeJS.ErrnoException = Object(error);
    const describe = (message: string) => `could not read the Harness home: ${message}`;
    throw stageError('preflight', error, describe, { unreadable });
  }
}

/** Deletes a copy that a crash or a full disk has left unfinished. */
export async function discardUnfinished(backupPath: string, note: Log): Promise<void> {
  const staging = `${backupPath}${STAGING_SUFFIX}`;
  const discard = async () => {
    if (!(await exists(staging))) return;
    note(`[desktop] pre-upgrade backup: discarding an unfinished attempt at ${staging}`);
    await removeTree(staging);
  };
  await runStage('preflight', discard, (message) => `could not discard ${staging}: ${message}`);
}

async function checkSpace(
  { files, bytes, omitted }: CopyPlan,
  { backupPath, freeBytes, note }: MakeBackupOptions,
): Promise<void> {
  const requiredBytes = bytes + FREE_SPACE_MARGIN_BYTES;
  const availableBytes = await freeBytes(dirname(backupPath)).catch((error) => {
    const message = `could not read free disk space: ${describeError(error)}`;
    throw new BackupStageError('preflight', 'io', message);
  });
  note(
    `[desktop] pre-upgrade backup: ${files.length} file(s), ${bytes} byte(s) to copy; ${availableBytes} byte(s) free; omitting ${omitted.length} package/cache tree(s)`,
  );
  if (availableBytes >= requiredBytes) return;
  throw new BackupStageError(
    'preflight',
    'no-space',
    `needs ${requiredBytes} byte(s) free, ${availableBytes} available`,
    { requiredBytes, availableBytes },
  );
}

async function writeBackup(
  staging: string,
  plan: CopyPlan,
  options: MakeBackupOptions,
): Promise<void> {
  const { home, backupPath, baseline, createdAt, note } = options;
  await runStage(
    'copy',
    () => mkdir(staging, 0o700),
    (message) => `could not create ${staging}: ${message}`,
  );
  const unrecreatedLinks = await copyTree({ ...options, target: staging, plan });
  await runStage('finalize', async () => {
    await flushTree(staging, plan, options);
    await writeManifest(staging, {
      baseline,
      source: home,
      createdAt,
      files: plan.files.length,
      bytes: plan.bytes,
      omitted: plan.omitted,
      unrecreatedLinks,
    });
    await renameWithRetry(staging, backupPath);
    await flushFolder(dirname(backupPath));
  });
  if (unrecreatedLinks.length > 0) {
    note(
      `[desktop] pre-upgrade backup: ${unrecreatedLinks.length} link(s) recorded in the manifest instead of recreated (no symlink privilege)`,
    );
  }
}
