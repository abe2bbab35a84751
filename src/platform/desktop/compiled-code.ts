import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject } from '../../common/atomic-files.ts';
import { systemCaches } from './identity.ts';
import { getRunInfo } from './run-info.ts';

/**
 * Where Node keeps what it has made of the code. An installed build is signed just as it lies there, so
 * its folder is among the system's caches: a new one for each version, in place of the last.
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
    // It only takes room.
  }
  return folder;
}
