import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { SystemName } from '../platform.ts';

const XATTR_TIMEOUT_MS = 10_000;

/** Marks a file as downloaded from the internet. No-op on Linux, which has no such mark. */
export async function markOrigin(
  path: string,
  { system, appName }: { readonly system: SystemName; readonly appName: string },
): Promise<void> {
  if (system === 'darwin') {
    const parameters = ['-w', 'com.apple.quarantine', quarantineValue(appName), path];
    await promisify(execFile)('/usr/bin/xattr', parameters, { timeout: XATTR_TIMEOUT_MS });
  } else if (system === 'win32') {
    await writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n');
  }
}

export function quarantineValue(appName: string): string {
  const seconds = Math.floor(Date.now() / 1000).toString(16);
  return `0081;${seconds};${appName.replaceAll(';', ' ')};`;
}
