import { isOneOf } from '../common/records.ts';
import {
  UPDATE_ATTENTION_CODES,
  type UpdateAttentionCode,
  type UpdateErrorCode,
  type UpdateStatus,
  type UpdateUnsupportedCode,
} from './page-api.ts';

/** Something that happened to an update. The caller decides which events are currently valid. */
export type UpdateEvent =
  | { readonly type: 'check'; readonly manual: boolean }
  | { readonly type: 'available' | 'downloaded'; readonly version: string }
  | ({ readonly type: 'progress' } & ReportedProgress)
  | { readonly type: 'stalled' | 'not-available' | 'reset' }
  | { readonly type: 'error'; readonly code: UpdateErrorCode }
  | { readonly type: 'unsupported'; readonly code: UpdateUnsupportedCode };

/** Unchecked numbers from a download. */
export interface ReportedProgress {
  readonly percent: number;
  readonly total?: number | undefined;
  readonly transferred?: number | undefined;
  readonly bytesPerSecond?: number | undefined;
}

const INSTALL_CODES = [
  'install-failed',
  'install-timeout',
  'install-not-writable',
  'install-busy',
] as const;

export function initialUpdateStatus(currentVersion: string): UpdateStatus {
  return { phase: 'idle', currentVersion, manual: false };
}

export function reduceUpdateStatus(current: UpdateStatus, event: UpdateEvent): UpdateStatus {
  const { currentVersion, manual } = current;
  const common = { currentVersion, manual };
  switch (event.type) {
    case 'check':
      return { ...common, phase: 'checking', manual: event.manual };
    case 'available':
    case 'downloaded':
      return { ...common, phase: event.type, availableVersion: event.version };
    case 'progress':
      return { ...common, ...downloading(current, event) };
    case 'stalled':
      return current.phase === 'downloading' ? { ...current, stalled: true } : current;
    case 'not-available':
      return { ...common, phase: 'up-to-date' };
    case 'error':
      return { ...common, phase: 'error', code: event.code };
    case 'unsupported':
      return { ...common, phase: 'unsupported', code: event.code };
    case 'reset':
      return initialUpdateStatus(currentVersion);
  }
}

function downloading(current: UpdateStatus, report: ReportedProgress) {
  const known = current.phase === 'downloading' ? current.total : undefined;
  const total = byteCount(report.total) ?? known;
  const transferred = byteCount(report.transferred);
  const bytesPerSecond = byteCount(report.bytesPerSecond);
  return {
    phase: 'downloading',
    percent: clampPercent(report.percent),
    ...('availableVersion' in current && { availableVersion: current.availableVersion }),
    ...(total !== undefined && { total }),
    ...(transferred !== undefined && {
      transferred: Math.min(transferred, total ?? transferred),
    }),
    ...(bytesPerSecond !== undefined && { bytesPerSecond }),
  } as const;
}

/** Rounds to whole bytes. Returns undefined if the value is not a valid size. */
export function byteCount(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
    ? Math.round(value)
    : undefined;
}

/** Limits a percentage to 0 to 100, with one decimal. */
export function clampPercent(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 0;
  return Math.round(Math.min(Math.max(value, 0), 100) * 10) / 10;
}

export function isAttentionCode(value: unknown): value is UpdateAttentionCode {
  return isOneOf(UPDATE_ATTENTION_CODES, value);
}

export function isInstallFailureCode(value: unknown): value is (typeof INSTALL_CODES)[number] {
  return isOneOf(INSTALL_CODES, value);
}

/** Returns whether the status must stay visible until the user checks for updates again. */
export function updateNeedsAttention(status: UpdateStatus): boolean {
  return status.phase === 'error' && isAttentionCode(status.code);
}
