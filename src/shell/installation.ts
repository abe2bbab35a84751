import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readJsonObject } from '../common/atomic.ts';
import { nonEmptyText } from '../common/records.ts';
import type { Platform } from '../platform/index.ts';

/** Where the programs lie that the harness needs. */
export interface Installation {
  readonly ravkEntryPath: string;
  /** The script runtime that ships with the app; it also runs the harness's own tools. */
  readonly nodeExecutablePath: string;
  readonly pnpmEntryPath: string;
  /** Runs first in the harness's process and reports why its entry failed. */
  readonly nodeEntryPath: string;
  readonly ravkPatchPath: string;
  readonly ravkPrivatePatchPath: string;
}

/** The picture that lies beside the app's own pages. */
export function iconName({ application }: Platform): string {
  return application.packaged ? 'icon.png' : 'app-icon.png';
}

/** Of the harness that ships with the app; nothing when that cannot be told. */
export function harnessVersion(platform: Platform): string | undefined {
  const packageDirectory = dirname(dirname(locateInstallation(platform).ravkEntryPath));
  return nonEmptyText(readJsonObject(join(packageDirectory, 'package.json'))?.version);
}

export function locateInstallation({ application, realSystem }: Platform): Installation {
  const { directory, resourcesDirectory } = application;
  const packages = join(directory, 'node_modules');
  const executable = realSystem === 'win32' ? 'node.exe' : 'node';
  const pnpmEntries = ['pnpm.mjs', 'pnpm.cjs'].map((name) => join(packages, 'pnpm', 'bin', name));
  return {
    ravkEntryPath: join(packages, '@kestrova-ai', 'ravk', 'bin', 'ravk.js'),
    nodeExecutablePath: join(packages, 'node', 'bin', executable),
    pnpmEntryPath: pnpmEntries.find((path) => existsSync(path)) ?? String(pnpmEntries[0]),
    nodeEntryPath: join(resourcesDirectory, 'harness-node-entry.mjs'),
    ravkPatchPath: join(resourcesDirectory, 'ravk-desktop.patch.yml'),
    ravkPrivatePatchPath: join(resourcesDirectory, 'private-plugins.patch.yml'),
  };
}
