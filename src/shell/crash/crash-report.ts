import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from '../../common/files.ts';
import { settleAll } from '../../common/wait.ts';

/** Record of one crash on this computer. It is never sent anywhere, but the user can export it. */
export interface CrashReport {
  readonly eventId: string;
  readonly installationId: string;
  /** Version of the app. */
  readonly version: string;
  readonly platform: CrashPlatform;
  readonly kind: CrashKind;
  readonly occurredAt: string;
  /** Order of the records, because their files' times are too coarse for it. */
  readonly sequence: number;
  readonly message: string;
  /** Last lines of the app's log. */
  readonly lines: readonly string[];
  readonly logStatus: 'ok' | 'truncated' | 'missing' | 'unreadable';
}

export type CrashPlatform = 'mac' | 'mac-intel' | 'windows';

export type CrashKind =
  'main-crash' | 'renderer-crash' | 'gpu-crash' | 'harness-crash' | 'startup-failure';

const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/** Returns the folder with the data about the app's own crashes. */
export function desktopServiceStateDir(userData: string): string {
  return join(userData, 'desktop-service');
}

export function outboxDir(stateDir: string): string {
  return join(stateDir, 'outbox');
}

export function crashReportDirectory(userData: string): string {
  return outboxDir(desktopServiceStateDir(userData));
}

/** Deletes all crash records, which contain parts of the log. */
export async function deleteCrashReports(userData: string): Promise<void> {
  const folder = crashReportDirectory(userData);
  const names = (await unlessMissing(readdir(folder))) ?? [];
  const reports = names.filter(isCrashReportFileName);
  await settleAll(reports.map((name) => rm(join(folder, name), { force: true })));
}

export function isUuid(text: unknown): text is string {
  return typeof text === 'string' && UUID.test(text);
}

/**
 * Returns true for the name of a crash record. Other files in the folder are never read or removed.
 */
export function isCrashReportFileName(name: string): boolean {
  return name.endsWith('.json') && isUuid(name.slice(0, -'.json'.length));
}
