import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushFolder } from '../../common/atomic-files.ts';
import { removeTree } from '../../common/files.ts';
import { WEB_IMPORT_DECISION_FILE } from './import/import-decision.ts';
import { OWN_SETTINGS } from './paths.ts';

/**
 * Files that the app, the harness and the package installer create again, or that are copied to the
 * new home.
 */
const REPLACEABLE_PATHS: ReadonlySet<string> = new Set([
  'logs',
  'cache',
  WEB_IMPORT_DECISION_FILE,
  ...OWN_SETTINGS,
  ...['package.json', '.npmrc', 'pnpm-workspace.yaml', 'pnpm-lock.yaml'].map((name) =>
    join('profiles', 'web', name),
  ),
]);
/** Starts the names of files that the app writes into a home for itself. */
const OWN_FILE_PREFIX = '.desktop-';

/**
 * Deletes a home that was replaced. If it contains work of the user, it stays, without the
 * installed packages. Returns whether it stays.
 */
export async function discardHome(home: string): Promise<boolean> {
  try {
    // Flush the renamed folders first. Otherwise, a power cut could leave neither the old home nor
    // the new one.
    await flushFolder(dirname(home));
    if (await containsWork(home, '')) return true;
    await removeTree(home);
    return false;
  } catch {
    // The old home stays. That does no harm.
    return true;
  }
}

async function containsWork(home: string, folder: string): Promise<boolean> {
  let work = false;
  for (const entry of await readdir(join(home, folder), { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.name === 'node_modules') await removeTree(join(home, path));
    else if (REPLACEABLE_PATHS.has(path) || path.startsWith(OWN_FILE_PREFIX)) continue;
    else if (!entry.isDirectory() || (await containsWork(home, path))) work = true;
  }
  return work;
}
