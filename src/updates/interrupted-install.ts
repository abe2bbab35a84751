import { rmSync } from 'node:fs';
import { readJsonObject, writeTextAtomic } from '../common/atomic-files.ts';
import { isOneOf, nonEmptyText } from '../common/records.ts';

const INTERRUPTED_CODES = ['install-failed', 'install-timeout'] as const;

/**
 * An installation that has started, with the error code to show if the next start still finds the
 * old version.
 */
export interface InterruptedInstallRecord {
  readonly version: string;
  readonly code: (typeof INTERRUPTED_CODES)[number];
}

/** Returns false if the record could not be written. */
export function writeInterruptedInstall(path: string, record: InterruptedInstallRecord): boolean {
  const { version, code } = record;
  try {
    writeTextAtomic(path, `${JSON.stringify({ version, code }, undefined, 2)}\n`);
    return true;
  } catch {
    return false;
  }
}

export function readInterruptedInstall(path: string): InterruptedInstallRecord | undefined {
  const { version, code } = readJsonObject(path) ?? {};
  const target = nonEmptyText(version);
  return target && isOneOf(INTERRUPTED_CODES, code) ? { version: target, code } : undefined;
}

export function forgetInterruptedInstall(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The next start reads it again, and shows the failure once more.
  }
}
