import { existsSync, readlinkSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { renameWithRetrySync } from '../../common/atomic-files.ts';
import { describeError } from '../../common/errors.ts';
import { exists } from '../../common/files.ts';
import type { Log } from '../../common/log.ts';
import { setAsideUnless } from '../../common/set-aside.ts';
import { discardHome } from './discarded-home.ts';
import { desktopHomeIsUnused, WEB_IMPORT_DECISION_FILE } from './import/import-decision.ts';

/** Erasing a person's data looks for both, beside the home. */
const IMPORT_TMP_SUFFIX = '.import-tmp';
const IMPORT_DISCARD_SUFFIX = '.import-discarded';

/** Where a new home is made, for the place of the old one. It is whole once it holds the decision. */
export function stagingPathOf(home: string): string {
  return home + IMPORT_TMP_SUFFIX;
}

/** Where the old one, and what was copied of it, makes room. */
export function discardedPathOf(home: string): string {
  return `${home}${IMPORT_DISCARD_SUFFIX}-${Date.now()}`;
}

/** Puts the new home there, unless somebody works in the old one by now. */
export async function swapHome(home: string, onProgress: (line: string) => void): Promise<void> {
  if (!(await desktopHomeIsUnused(home))) throw new Error('desktop home became used while copying');
  if (!(await exists(home))) return renameWithRetrySync(stagingPathOf(home), home);
  const discarded = discardedPathOf(home);
  // At once: whatever else of the app writes into its home would make it anew in between.
  renameWithRetrySync(home, discarded);
  try {
    renameWithRetrySync(stagingPathOf(home), home);
  } catch (error) {
    await rename(discarded, home).catch(() => undefined);
    throw error;
  }
  const kept = await discardHome(discarded);
  if (kept) onProgress(`what the desktop home held before is kept in ${discarded}`);
}

/**
 * Makes the harness home usable. Call before anything reads it. A file in its place is renamed, and
 * if the app was killed while it replaced the home after an import, the new home is put in place.
 */
export function recoverHome(home: string, note: Log): void {
  try {
    setAsideUnless('folder', home);
  } catch (error) {
    note(`[desktop] the file at ${home} could not be renamed: ${describeError(error)}`);
  }
  if (existsSync(home)) return;
  const place = targetOf(home);
  if (!existsSync(join(stagingPathOf(place), WEB_IMPORT_DECISION_FILE))) return;
  try {
    renameWithRetrySync(stagingPathOf(place), place);
    note('[desktop] finished the import that an earlier run was killed in');
  } catch (error) {
    note(`[desktop] an interrupted import could not be finished: ${describeError(error)}`);
  }
}

/** Where a link leads, also to nothing; else the path itself. */
function targetOf(path: string): string {
  try {
    return resolve(dirname(path), readlinkSync(path));
  } catch {
    return path;
  }
}
