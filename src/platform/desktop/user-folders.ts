import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * Returns the path of a folder that Linux desktops let users rename, and create in their language.
 * Undefined where the user has no setting for it.
 */
export function linuxUserFolder(
  name: 'DESKTOP' | 'DOWNLOAD',
  environment: NodeJS.ProcessEnv,
): string | undefined {
  const configuration = environment.XDG_CONFIG_HOME || join(homedir(), '.config');
  const path = join(configuration, 'user-dirs.dirs');
  const settings = existsSync(path) ? readFileSync(path, 'utf8') : '';
  const folder = new RegExp(`^XDG_${name}_DIR="(.+)"$`, 'm').exec(settings)?.[1];
  return folder?.replace('$HOME', homedir());
}
