import { renameSync, statSync } from 'node:fs';

/**
 * Renames whatever blocks the path: a folder where a file belongs, or the reverse. The app then
 * creates the right one, and nothing is lost.
 */
export function setAsideUnless(wanted: 'file' | 'folder', path: string): void {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found || (wanted === 'file' ? found.isFile() : found.isDirectory())) return;
  renameSync(path, `${path}.damaged-${Date.now()}`);
}
