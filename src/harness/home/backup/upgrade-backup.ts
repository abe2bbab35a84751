import { readdir, rename, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { freeBytesAt } from '../../../common/disk-space.ts';
import { describeError } from '../../../common/errors.ts';
import { exists, readIfPresent, unlessMissing } from '../../../common/files.ts';
import type { Log } from '../../../common/log.ts';
import { type CopyFile, cloneFile } from '../copy-file.ts';
import { WEB_IMPORT_DECISION_FILE } from '../import/import-decision.ts';
import { locateHome } from '../locate-home.ts';
import { discardedPathOf } from '../swap-home.ts';
import {
  type BackupFailureFacts,
  type BackupFailureKind,
  type BackupStage,
  BackupStageError,
  runStage,
} from './backup-error.ts';
import {
  isCompleteBackup,
  MARKER_NAME,
  readSettledBaseline,
  writeMarker,
} from './backup-records.ts';
import { discardUnfinished, makeBackup } from './make-backup.ts';

/** The harness version that converts older homes at its first start. */
export const HARNESS_BACKUP_BASELINE = '0.2.2';
/** Files that the app itself writes into a home. A home with nothing else needs no backup. */
const DESKTOP_BOOKKEEPING = [MARKER_NAME, WEB_IMPORT_DECISION_FILE];

export interface PreUpgradeBackupOptions {
  /** The folder that contains the home and its backups. */
  readonly userData: string;
  readonly note: Log;
  /** Aborts the backup when the launch is no longer wanted. */
  readonly signal?: AbortSignal;
  /** Called before the copy, which may take a while. */
  readonly onCopying?: () => void;
  readonly now?: () => Date;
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

export interface PreUpgradeBackupFailure extends BackupFailureFacts {
  readonly outcome: 'failed';
  readonly launchAllowed: false;
  readonly stage: BackupStage;
  readonly kind: BackupFailureKind;
  readonly backupPath: string;
  readonly detail: string;
}

/**
 * Backs up the home once, before a harness version that converts it runs for the first time. Call
 * before every launch. Never rejects.
 */
export async function ensurePreUpgradeBackup(
  options: PreUpgradeBackupOptions,
): Promise<PreUpgradeBackupResult> {
  const { userData, note } = options;
  const { signal = new AbortController().signal, now = () => new Date() } = options;
  const baseline = HARNESS_BACKUP_BASELINE;
  const home = join(userData, 'harness');
  const expectedPath = backupPathOf(userData, baseline);
  const timestamp = () => now().toISOString();

  /**
   * Returns the backup next to one of these paths. If it belongs to an earlier home, it is renamed.
   */
  async function findBackup(homePaths: Iterable<string>): Promise<string | undefined> {
    for (const homePath of homePaths) {
      const path = backupOf(homePath, baseline);
      if (!(await exists(path))) continue;
      if (!(await isCompleteBackup(path, baseline))) {
        const message = `${path} exists but is not a complete backup written by this app`;
        const facts = { backupPath: path };
        throw new BackupStageError('inspect', 'unverified-backup', message, facts);
      }
      if (await isOfCurrentHome(path)) return path;
      const renamed = discardedPathOf(homePath);
      await rename(path, renamed);
      note(
        `[desktop] pre-upgrade backup: that of the home before the import is kept in ${renamed}`,
      );
    }
    return undefined;
  }

  /**
   * Returns false if an import has replaced the home since the backup. The new home has another
   * decision file.
   */
  async function isOfCurrentHome(backup: string): Promise<boolean> {
    const [then, now] = await Promise.all(
      [backup, home].map((path) => readIfPresent(join(path, WEB_IMPORT_DECISION_FILE))),
    );
    return then === now;
  }

  async function backUp(): Promise<PreUpgradeBackupResult> {
    const homePath = await runStage('inspect', () => locateHome(home));
    const homePaths = new Set([home, homePath]);
    const backupPath = backupOf(homePath, baseline);
    const found = await runStage('inspect', () => findBackup(homePaths));
    if (found !== undefined) {
      note(`[desktop] pre-upgrade backup: adopting the complete backup at ${found}`);
      await finishWith(found);
      return { outcome: 'adopted', launchAllowed: true, backupPath: found };
    }
    options.onCopying?.();
    note(
      `[desktop] pre-upgrade backup: copying ${home} to ${backupPath} before Harness ${baseline} migrates it`,
    );
    for (const each of homePaths) await discardUnfinished(backupOf(each, baseline), note);
    const { files, bytes, omitted } = await makeBackup({
      home,
      backupPath,
      baseline,
      createdAt: timestamp(),
      platform: process.platform,
      freeBytes: options.freeBytes ?? freeBytesAt,
      copyFile: options.copyFile ?? cloneFile,
      signal,
      note,
    });
    note(`[desktop] pre-upgrade backup: done (${files.length} file(s), ${bytes} byte(s))`);
    await finishWith(backupPath);
    return {
      outcome: 'backed-up',
      launchAllowed: true,
      backupPath,
      files: files.length,
      bytes,
      omitted,
    };
  }

  async function finishWith(backup: string): Promise<void> {
    try {
      // The app looks for backups here, and erases them here. A backup on another disk gets a link.
      if (!(await exists(expectedPath))) await symlink(backup, expectedPath, 'junction');
    } catch (error) {
      note(`[desktop] pre-upgrade backup: no link to ${backup}: ${describeError(error)}`);
    }
    const marker = { baseline, outcome: 'backed-up', backup, at: timestamp() } as const;
    await runStage('mark', () => writeMarker(home, marker));
  }

  async function settle(): Promise<PreUpgradeBackupResult> {
    const settled = await runStage('inspect', () => readSettledBaseline(home));
    if (settled === baseline) return { outcome: 'already-done', launchAllowed: true };
    if (!(await runStage('inspect', () => hasContent(home)))) {
      await runStage('mark', () =>
        writeMarker(home, { baseline, outcome: 'fresh-install', at: timestamp() }),
      );
      note(`[desktop] pre-upgrade backup: nothing to back up for Harness ${baseline} (new home)`);
      return { outcome: 'fresh-install', launchAllowed: true };
    }
    return backUp();
  }

  try {
    return await settle();
  } catch (error) {
    if (signal.aborted) {
      note('[desktop] pre-upgrade backup: abandoned with the launch');
      return { outcome: 'abandoned', launchAllowed: false };
    }
    if (!(error instanceof BackupStageError)) throw error;
    const { stage, kind, message: detail, facts } = error;
    note(`[desktop] pre-upgrade backup failed at ${stage} (${kind}): ${detail}`);
    const backupPath = expectedPath;
    return { outcome: 'failed', launchAllowed: false, stage, kind, backupPath, detail, ...facts };
  }
}

/** Returns the path at which the user and the app look for the backup. */
export function backupPathOf(userData: string, baseline: string): string {
  return backupOf(join(userData, 'harness'), baseline);
}

function backupOf(home: string, baseline: string): string {
  return `${home}.pre-${baseline}`;
}

async function hasContent(home: string): Promise<boolean> {
  const names = await unlessMissing(readdir(home));
  // A home that links to a disk that is not connected only looks empty.
  if (!names && (await exists(home)))
    throw new Error(`${home} links to a folder that does not exist`);
  return (names ?? []).some((name) => !DESKTOP_BOOKKEEPING.includes(name));
}
