import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushFolder } from '../../common/atomic-files.ts';
import { removeTree } from '../../common/files.ts';
import { WEB_IMPORT_DECISION_FILE } from './import/import-decision.ts';
import { OWN_SETTINGS } from './paths.ts';

/**
 * Written by the app, the harness and the package installer for themselves, and made anew; or taken
 * over into the new home.
 */
const EXPENDABLE: ReadonlySet<string> = new Set([
  'logs',
  'cache',
  WEB_IMPORT_DECISION_FILE,
  ...OWN_SETTINGS,
  ...['package.json', '.npmrc', 'pnpm-workspace.yaml', 'pnpm-lock.yaml'].map((name) =>
    join('profiles', 'web', name),
  ),
]);
/** What the app notes in a home of its own begins like this. */
const OWN_NOTES = '.desktop-';

/**
 * Deletes a home that another has replaced, unless it holds anything that a person may miss. Then
 * it stays, without the installed packages, and the answer is true.
 */
export async function discardHome(home: string): Promise<boolean> {
  try {
    // After a power cut it would otherwise be gone, and the new one not there yet.
    await flushFolder(dirname(home));
    if (await holdsWork(home, '')) return true;
    await removeTree(home);
    return false;
  } catch {
    // Nothing depends on it.
    return true;
  }
}

async function holdsWork(home: string, folder: string): Promise<boolean> {
  let work = false;
  for (const entry of await readdir(join(home, folder), { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.name === 'node_modules') await removeTree(join(home, path));
    else if (EXPENDABLE.has(path) || path.startsWith(OWN_NOTES)) continue;
    else if (!entry.isDirectory() || (await holdsWork(home, path))) work = true;
  }
  return work;
}
