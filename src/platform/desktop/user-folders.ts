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
  const lines = settings.matchAll(new RegExp(`^[ \\t]*XDG_${name}_DIR[ \\t]*=[ \\t]*"(.+)"`, 'gm'));
  // The browser and the desktop use the last line, too.
  const folder = [...lines].at(-1)?.[1];
  return folder?.replace(/^\$HOME/, () => homedir()).replace(/\\(.)/g, '$1');
}
