import { join } from 'node:path';

/** One crash as it is kept on this computer. Nothing sends it anywhere; a person can export it. */
export interface CrashReport {
  readonly eventId: string;
  readonly installationId: string;
  /** The app's. */
  readonly version: string;
  readonly platform: CrashPlatform;
  readonly kind: CrashKind;
  readonly occurredAt: string;
  /** Tells the order, which the files' times are too coarse for. */
  readonly sequence: number;
  readonly message: string;
  /** The last lines of the app's log. */
  readonly lines: readonly string[];
  readonly logStatus: 'ok' | 'truncated' | 'missing' | 'unreadable';
}

export type CrashPlatform = 'mac' | 'mac-intel' | 'windows';

export type CrashKind =
  'main-crash' | 'renderer-crash' | 'gpu-crash' | 'harness-crash' | 'startup-failure';

const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/** Where the app keeps what it knows of its own crashes. */
export function desktopServiceStateDir(userData: string): string {
  return join(userData, 'desktop-service');
}

export function outboxDir(stateDir: string): string {
  return join(stateDir, 'outbox');
}

export function crashReportDirectory(userData: string): string {
  return outboxDir(desktopServiceStateDir(userData));
}

export function isUuid(text: unknown): text is string {
  return typeof text === 'string' && UUID.test(text);
}

/** Other files in the folder are never read, and never removed. */
export function isCrashReportFileName(name: string): boolean {
  return name.endsWith('.json') && isUuid(name.slice(0, -'.json'.length));
}
