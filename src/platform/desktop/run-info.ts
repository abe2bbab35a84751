import { findPackageJSON } from 'node:module';
import { dirname } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { SystemName } from '../platform.ts';
import { installedResources } from './identity.ts';
import { parseSettings, type Settings } from './settings.ts';

/** Facts about this run that are known before anything of the app exists. */
export interface RunInfo {
  readonly system: SystemName;
  /** Folder of the running code. */
  readonly directory: string;
  /** Resources folder of an installed build. */
  readonly resources: string | undefined;
  readonly settings: Settings;
}

export function getRunInfo(): RunInfo {
  const { platform } = process;
  // On Windows the returned path begins with "\\?\", and Node cannot start programs by such a path.
  // Converting it to a URL and back removes this.
  const description = pathToFileURL(findPackageJSON(import.meta.url) ?? '');
  const directory = dirname(fileURLToPath(description));
  const resources = installedResources(directory);
  return {
    system: platform === 'darwin' || platform === 'win32' ? platform : 'linux',
    directory,
    resources,
    settings: parseSettings(resources === undefined ? process.env : {}),
  };
}
