import { readdir, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { exists, unlessMissing } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import {
  type BackupFailureKind,
  type BackupStage,
  BackupStageError,
  type DiskSpace,
  during,
} from './backup-error.ts';
import {
  isCompleteBackup,
  MARKER_NAME,
  readSettledBaseline,
  writeMarker,
} from './backup-records.ts';
import { type CopyFile, cloneFile } from './copy-tree.ts';
import { WEB_IMPORT_DECISION_FILE } from './import-decision.ts';
import { makeBackup } from './make-backup.ts';

/** The harness version that rewrites a home of earlier ones at its first start. */
export const HARNESS_BACKUP_BASELINE = '0.2.2';
/** What the app itself notes in a home; nobody has worked there yet. */
const DESKTOP_BOOKKEEPING = [MARKER_NAME, WEB_IMPORT_DECISION_FILE];

export interface PreUpgradeBackupOptions {
  /** Holds the home, and its backups beside it. */
  readonly userData: string;
  readonly note: Log;
  /** Fired when nobody waits for this launch any more. */
  readonly signal?: AbortSignal;
  readonly baseline?: string;
  readonly now?: () => Date;
  readonly platform?: NodeJS.Platform;
  readonly freeBytes?: (path: string) => Promise<number>;
  readonly copyFile?: CopyFile;
}

export type PreUpgradeBackupResult =
  | { readonly outcome: 'already-done' | 'fresh-install'; readonly launchAllowed: true }
  | { readonly outcome: 'adopted'; readonly launchAllowed: true; readonly backupPath: string }
  | {
      readonly outcome: 'backed-up';
      readonly launchAllowed: true;
      readonly backupPath: string;
      readonly files: number;
      readonly bytes: number;
      readonly omitted: readonly string[];
    }
  | { readonly outcome: 'abandoned'; readonly launchAllowed: false }
  | PreUpgradeBackupFailure;

export interface PreUpgradeBackupFailure extends Partial<DiskSpace> {
  readonly outcome: 'failed';
  readonly launchAllowed: false;
  readonly stage: BackupStage;
  readonly kind: BackupFailureKind;
  readonly backupPath: string;
  readonly detail: string;
}

/**
 * The gate before every launch: copies the home aside, once, before a version that rewrites it runs
 * for the first time. Never rejects.
 */
export async function ensurePreUpgradeBackup(
  options: PreUpgradeBackupOptions,
): Promise<PreUpgradeBackupResult> {
  const { userData, note, baseline = HARNESS_BACKUP_BASELINE } = options;
  const { signal = new AbortController().signal, now = () => new Date() } = options;
  const home = join(userData, 'harness');
  const backupPath = backupPathOf(userData, baseline);
  const at = () => now().toISOString();

  async function findBackup(): Promise<boolean> {
    if (!(await exists(backupPath))) return false;
    if (await isCompleteBackup(backupPath, baseline)) return true;
    const message = `${backupPath} exists but is not a complete backup written by this app`;
    throw new BackupStageError('inspect', 'unverified-backup', message);
  }

  async function backUp(): Promise<PreUpgradeBackupResult> {
    if (await during('inspect', findBackup)) {
      note(`[desktop] pre-upgrade backup: adopting the complete backup at ${backupPath}`);
      return { outcome: 'adopted', launchAllowed: true, backupPath };
    }
    note(
      `[desktop] pre-upgrade backup: copying ${home} to ${backupPath} before Harness ${baseline} migrates it`,
    );
    const { files, bytes, omitted } = await makeBackup({
      home,
      backupPath,
      baseline,
      createdAt: at(),
      platform: options.platform ?? process.platform,
      freeBytes: options.freeBytes ?? freeBytesAt,
      copyFile: options.copyFile ?? cloneFile,
      signal,
      note,
    });
    note(`[desktop] pre-upgrade backup: done (${files.length} file(s), ${bytes} byte(s))`);
    return {
      outcome: 'backed-up',
      launchAllowed: true,
      backupPath,
      files: files.length,
      bytes,
      omitted,
    };
  }

  async function settle(): Promise<PreUpgradeBackupResult> {
    const settled = await during('inspect', () => readSettledBaseline(home));
    if (settled === baseline) return { outcome: 'already-done', launchAllowed: true };
    if (!(await during('inspect', () => hasContent(home)))) {
      await during('mark', () =>
        writeMarker(home, { baseline, outcome: 'fresh-install', at: at() }),
      );
      note(`[desktop] pre-upgrade backup: nothing to back up for Harness ${baseline} (new home)`);
      return { outcome: 'fresh-install', launchAllowed: true };
    }
    const result = await backUp();
    await during('mark', () =>
      writeMarker(home, { baseline, outcome: 'backed-up', backup: backupPath, at: at() }),
    );
    return result;
  }

  try {
    return await settle();
  } catch (error) {
    if (signal.aborted) {
      note('[desktop] pre-upgrade backup: abandoned with the launch');
      return { outcome: 'abandoned', launchAllowed: false };
    }
    if (!(error instanceof BackupStageError)) throw error;
    const { stage, kind, message: detail, space } = error;
    note(`[desktop] pre-upgrade backup failed at ${stage} (${kind}): ${detail}`);
    return { outcome: 'failed', launchAllowed: false, stage, kind, backupPath, detail, ...space };
  }
}

export function backupPathOf(userData: string, baseline: string): string {
  return join(userData, `harness.pre-${baseline}`);
}

async function hasContent(home: string): Promise<boolean> {
  const names = (await unlessMissing(readdir(home))) ?? [];
  return names.some((name) => !DESKTOP_BOOKKEEPING.includes(name));
}

async function freeBytesAt(path: string): Promise<number> {
  const { bavail, bsize } = await statfs(path);
  return bavail * bsize;
}
