import { rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { linuxUserFolder } from '../desktop/user-folders.ts';
import { outerAppId } from './first-window.ts';

/**
 * Removes the icon that the browser puts on a Linux desktop when it installs the outer page. That
 * icon would open the page without the app: an empty window, which also keeps the app off its
 * profile.
 */
export function removeDesktopIcon(): void {
  if (process.platform !== 'linux') return;
  const desktop = linuxUserFolder('DESKTOP', process.env) ?? join(homedir(), 'Desktop');
  try {
    rmSync(join(desktop, `chrome-${outerAppId()}-Default.desktop`), { force: true });
  } catch {
    // A desktop that cannot be written to has no icon from us.
  }
}
