import { globSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { runPowerShell } from '../../desktop/power-shell.ts';
import { linuxUserFolder } from '../../desktop/user-folders.ts';
import { outerAppId } from './first-window.ts';

/** PowerShell script that prints the folders in which Windows keeps icons. */
const WINDOWS_FOLDERS = `'Desktop', 'Programs' | ForEach-Object { [Environment]::GetFolderPath($_) }
  "$env:APPDATA\\Microsoft\\Internet Explorer\\Quick Launch\\User Pinned\\TaskBar"`;

/**
 * Removes the icon that the browser puts on a Linux desktop when it installs the outer page. That
 * icon would open the page without the app: an empty window, which also keeps the app off its
 * profile.
 */
export async function removeDesktopIcon(): Promise<void> {
  const desktop = linuxUserFolder('DESKTOP', process.env) ?? join(homedir(), 'Desktop');
  try {
    rmSync(join(desktop, `chrome-${outerAppId()}-Default.desktop`), { force: true });
  } catch {
    // A desktop that cannot be written to has no icon from us.
  }
}

/**
 * Removes the icons that the browser puts on the desktop, the start menu and the task bar of Windows
 * when it installs the outer page. They are as harmful as the one on Linux.
 */
export async function removeWindowsIcons(): Promise<void> {
  const folders = await runPowerShell(WINDOWS_FOLDERS);
  folders.split('\r\n').filter(Boolean).forEach(removeShortcuts);
}

/** Removes the shortcuts to the outer page from the folder and its direct subfolders. */
export function removeShortcuts(folder: string): void {
  const command = Buffer.from(`--app-id=${outerAppId()}`, 'utf16le');
  for (const name of globSync(['*.lnk', '*/*.lnk'], { cwd: folder })) {
    const path = join(folder, name);
    try {
      if (readFileSync(path).includes(command)) rmSync(path);
    } catch {
      // Another program uses it.
    }
  }
}
