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

/** Erasing a user's data also deletes everything next to the home with these suffixes. */
const IMPORT_TMP_SUFFIX = '.import-tmp';
const IMPORT_DISCARD_SUFFIX = '.import-discarded';

/**
 * Returns the path at which a new home is prepared. It is complete once it contains the decision
 * file.
 */
export function stagingPathOf(home: string): string {
  return home + IMPORT_TMP_SUFFIX;
}

/** Returns a new path for a home or backup that is being replaced. */
export function discardedPathOf(home: string): string {
  return `${home}${IMPORT_DISCARD_SUFFIX}-${Date.now()}`;
}

/** Replaces the home by the prepared one. Rejects if the old home was used in the meantime. */
export async function swapHome(home: string, onProgress: (line: string) => void): Promise<void> {
  if (!(await desktopHomeIsUnused(home))) throw new Error('desktop home became used while copying');
  if (!(await exists(home))) return renameWithRetrySync(stagingPathOf(home), home);
  const discarded = discardedPathOf(home);
  // Synchronous, because other parts of the app write to the home and would create it again.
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
  const target = targetOf(home);
  if (!existsSync(join(stagingPathOf(target), WEB_IMPORT_DECISION_FILE))) return;
  try {
    renameWithRetrySync(stagingPathOf(target), target);
    note('[desktop] finished the import that an earlier run was killed in');
  } catch (error) {
    note(`[desktop] an interrupted import could not be finished: ${describeError(error)}`);
  }
}

/**
 * Returns the link's target, even if that does not exist. Returns the path itself if it is not a
 * link.
 */
function targetOf(path: string): string {
  try {
    return resolve(dirname(path), readlinkSync(path));
  } catch {
    return path;
  }
}
