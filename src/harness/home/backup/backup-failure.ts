import type { DiskSpace } from '../../../common/disk-space.ts';
import { type Bilingual, fillIn, type Language } from '../../../common/language.ts';
import { backupTexts, notEnoughSpaceForImport } from '../../texts.ts';
import type { PreUpgradeBackupFailure } from './upgrade-backup.ts';

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const;

/** Returns three lines for the user: what happened, what to do, and the details. */
export function describePreUpgradeBackupFailure(
  failure: PreUpgradeBackupFailure,
  locale: Language,
): string {
  const { kind, backupPath, unreadable, stage, detail, requiredBytes, availableBytes } = failure;
  const hasSizes = requiredBytes !== undefined && availableBytes !== undefined;
  const values = {
    backupPath,
    stage,
    detail,
    unreadable: unreadable ?? '',
    required: formatBytes(requiredBytes ?? 0),
    available: formatBytes(availableBytes ?? 0),
  };
  return [backupTexts.refused, reason(), backupTexts.detail]
    .map((text) => fillIn(text[locale], values))
    .join('\n');

  function reason(): Bilingual {
    if (kind === 'no-space' && hasSizes) return backupTexts.noSpaceFor;
    if (unreadable !== undefined) return backupTexts.unreadable;
    const blocked = stage === 'inspect' && kind !== 'unverified-backup';
    return blocked ? backupTexts.blocked : backupTexts[kind];
  }
}

/** Tells the user why an import has not started. */
export function describeMissingSpace(
  { requiredBytes, availableBytes }: DiskSpace,
  locale: Language,
): string {
  const required = formatBytes(requiredBytes);
  return fillIn(notEnoughSpaceForImport[locale], {
    required,
    available: formatBytes(availableBytes),
  });
}

export function formatBytes(bytes: number): string {
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value.toFixed(unit === 0 ? 0 : 1)} ${UNITS[unit]}`;
}
