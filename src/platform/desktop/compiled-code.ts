import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject } from '../../common/atomic-files.ts';
import { systemCaches } from './identity.ts';
import { getRunInfo } from './run-info.ts';

/**
 * Returns the folder for Node's compile cache. An installed build cannot write into its own folder,
 * because that would break its signature, so it uses the system's cache folder. Deletes the cache
 * of other versions.
 */
export function compiledCodeFolder(
  { system, directory, resources } = getRunInfo(),
  environment = process.env,
): string {
  if (resources === undefined) return join(directory, '.cache', 'compiled');
  const { version, zavroEnvironment } = readJsonObject(join(directory, 'package.json')) ?? {};
  const versions = join(systemCaches(system, environment), `zavro-desk-${zavroEnvironment}-code`);
  const folder = join(versions, String(version));
  try {
    if (!existsSync(folder)) rmSync(versions, { recursive: true, force: true });
  } catch {
    // A leftover cache only takes space.
  }
  return folder;
}
