import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { SystemName } from '../../platform/index.ts';

/**
 * Marks a file as downloaded from the internet, so that the operating system warns before running
 * it. Rejects on failure.
 */
export type OriginMarker = (path: string) => Promise<void>;

const XATTR_TIMEOUT_MS = 10_000;

/** Returns undefined on Linux, which has no such mark. */
export function createOriginMarker(system: SystemName, appName: string): OriginMarker | undefined {
  switch (system) {
    case 'darwin':
      return async (path) => {
        const value = quarantineValue(appName);
        const parameters = ['-w', 'com.apple.quarantine', value, path];
        await promisify(execFile)('/usr/bin/xattr', parameters, { timeout: XATTR_TIMEOUT_MS });
      };
    case 'win32':
      return (path) => writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n');
    case 'linux':
      return undefined;
  }
}

export function quarantineValue(appName: string): string {
  const seconds = Math.floor(Date.now() / 1000).toString(16);
  return `0081;${seconds};${appName.replaceAll(';', ' ')};`;
}
