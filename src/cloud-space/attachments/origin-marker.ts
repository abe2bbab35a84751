import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { SystemName } from '../../platform/index.ts';

/** Marks a file as one from the internet, so that the system asks before it runs. Rejects when it cannot. */
export type OriginMarker = (path: string) => Promise<void>;

const XATTR_LIMIT_MS = 10_000;

/** Nothing on systems without such a mark. */
export function createOriginMarker(system: SystemName, appName: string): OriginMarker | undefined {
  switch (system) {
    case 'darwin':
      return async (path) => {
        const value = quarantineValue(appName);
        const words = ['-w', 'com.apple.quarantine', value, path];
        await promisify(execFile)('/usr/bin/xattr', words, { timeout: XATTR_LIMIT_MS });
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
