import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readJsonObject } from '../../common/atomic-files.ts';
import { isRecord, isText, nonEmptyText } from '../../common/records.ts';
import type { Platform } from '../../platform/index.ts';

/** Name of the harness's package. */
const HARNESS = '@kestrova-ai/ravk';

/** Paths of the programs that the harness needs. */
export interface Installation {
  readonly ravkEntryPath: string;
  /** The Node.js that ships with the app. The harness's own tools use it, too. */
  readonly nodeExecutablePath: string;
  readonly pnpmEntryPath: string;
  /** Script that starts the harness and reports errors of its entry point. */
  readonly nodeEntryPath: string;
  readonly ravkPatchPath: string;
  readonly ravkPrivatePatchPath: string;
}

/** Returns the file name of the app's icon, which is next to the app's own pages. */
export function iconName({ application }: Platform): string {
  return application.packaged ? 'icon.png' : 'app-icon.png';
}

/** Returns the "file:" address of one of the app's own pages, with its parameters. */
export function ownPageAddress(
  { resourcesDirectory }: Platform['application'],
  name: string,
  query: Readonly<Record<string, string>>,
): string {
  const address = pathToFileURL(join(resourcesDirectory, `${name}.html`));
  for (const [key, value] of Object.entries(query)) address.searchParams.set(key, value);
  return address.href;
}

/** Returns the version of the bundled harness, or undefined if it cannot be read. */
export function bundledHarnessVersion(appDirectory: string): string | undefined {
  const installed = readJsonObject(join(appDirectory, 'node_modules', HARNESS, 'package.json'));
  const required = readJsonObject(join(appDirectory, 'package.json'))?.dependencies;
  return trimmed(installed?.version) ?? trimmed(isRecord(required) && required[HARNESS]);
}

function trimmed(value: unknown): string | undefined {
  return isText(value) ? nonEmptyText(value.trim()) : undefined;
}

export function locateInstallation({ application, realSystem }: Platform): Installation {
  const { directory, resourcesDirectory } = application;
  const packages = join(directory, 'node_modules');
  const executable = realSystem === 'win32' ? 'node.exe' : 'node';
  const pnpmEntries = ['pnpm.mjs', 'pnpm.cjs'].map((name) => join(packages, 'pnpm', 'bin', name));
  return {
    ravkEntryPath: join(packages, HARNESS, 'bin', 'ravk.js'),
    nodeExecutablePath: join(packages, 'node', 'bin', executable),
    pnpmEntryPath: pnpmEntries.find((path) => existsSync(path)) ?? String(pnpmEntries[0]),
    nodeEntryPath: join(resourcesDirectory, 'harness-node-entry.mjs'),
    ravkPatchPath: join(resourcesDirectory, 'ravk-desktop.patch.yml'),
    ravkPrivatePatchPath: join(resourcesDirectory, 'private-plugins.patch.yml'),
  };
}
