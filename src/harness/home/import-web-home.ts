import { mkdir, rename } from 'node:fs/promises';
import { resolve } from 'node:path';
import { exists, removeTree } from '../../common/files.ts';
import { discardHome } from './discarded-home.ts';
import { copyHomePayload } from './home-payload.ts';
import { desktopHomeIsUnused, isSameFolder, writeDecision } from './import-decision.ts';
import { looksLikeHome } from './web-home.ts';

/** Erasing a person's data looks for both, beside the home. */
const IMPORT_TMP_SUFFIX = '.import-tmp';
const IMPORT_DISCARD_SUFFIX = '.import-discarded';

export interface WebHomeImportOptions {
  /** The web home. It is only read. */
  readonly source: string;
  /** The desktop home. */
  readonly dest: string;
  /** Takes one line for the person and the log. */
  readonly onProgress?: (line: string) => void;
  /** Ends the copying; the import then fails. */
  readonly signal?: AbortSignal;
}

/**
 * Puts a copy of the web home in the place of the unused desktop home. Rejects with a message for the
 * person, and then both homes are as they were.
 */
export async function importWebHome(options: WebHomeImportOptions): Promise<void> {
  const { onProgress = () => {} } = options;
  const source = resolve(options.source);
  const dest = resolve(options.dest);
  if (await isSameFolder(source, dest)) {
    throw new Error('web home and desktop home must be different directories');
  }
  if (!(await looksLikeHome(source))) throw new Error('source is not a Harness home');
  if (!(await desktopHomeIsUnused(dest))) throw new Error('desktop home already has user data');

  const staging = dest + IMPORT_TMP_SUFFIX;
  await removeTree(staging);
  try {
    await mkdir(staging, { recursive: true, mode: 0o700 });
    await copyHomePayload({ source, staging, onProgress, signal: options.signal });
    // Before the swap, after which nothing may fail any more.
    writeDecision(staging, 'imported', source);
    await replaceUnusedDest(staging, dest, onProgress);
  } catch (error) {
    await removeTree(staging).catch(() => undefined);
    throw error;
  }
  onProgress('imported');
}

async function replaceUnusedDest(
  staging: string,
  dest: string,
  onProgress: (line: string) => void,
): Promise<void> {
  if (!(await desktopHomeIsUnused(dest))) throw new Error('desktop home became used while copying');
  if (!(await exists(dest))) return rename(staging, dest);
  const discarded = `${dest}${IMPORT_DISCARD_SUFFIX}-${Date.now()}`;
  await rename(dest, discarded);
  try {
    await rename(staging, dest);
  } catch (error) {
    await rename(discarded, dest).catch(() => undefined);
    throw error;
  }
  const kept = await discardHome(discarded);
  if (kept) onProgress(`what the desktop home held before is kept in ${discarded}`);
}
