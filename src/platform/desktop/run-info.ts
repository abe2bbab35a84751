import { findPackageJSON } from 'node:module';
import { dirname } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { SystemName } from '../platform.ts';
import { installedResources } from './identity.ts';
import { parseSettings, type Settings } from './settings.ts';

/** What is known of a run before anything of the app exists. */
export interface RunInfo {
  readonly system: SystemName;
  /** Where the running code lies. */
  readonly directory: string;
  /** The resources folder of an installed build. */
  readonly resources: string | undefined;
  readonly settings: Settings;
}

export function getRunInfo(): RunInfo {
  const { platform } = process;
  // On Windows its answer begins with "\\?\", and Node starts no program by such a path. An address has
  // no such beginning.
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
