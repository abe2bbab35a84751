import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  constants,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { chmod, copyFile, open, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode, errorCodeOrUnknown } from './errors.ts';
import { parseJsonObject } from './records.ts';
import { sleepSync } from './wait.ts';

/** Reads a JSON object from a file. Returns null if there is no readable file with an object. */
export function readJsonObject(path: string): Record<string, unknown> | null {
  try {
    return parseJsonObject(readFileSync(path, 'utf8'));
  } catch {
    return null;
  }
}

/** Writes a small JSON file atomically: readers see the old or the new content, never a mix. */
export function writeJsonAtomic(path: string, value: unknown): void {
  writeTextAtomic(path, JSON.stringify(value));
}

/**
 * Writes a small text file atomically: readers see the old or the new content, never a mix. Flushes
 * the content first, because a power failure after the rename would otherwise leave an empty file.
 */
export function writeTextAtomic(path: string, text: string, mode = 0o600): void {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, text, { mode: 0o600, flag: 'wx', flush: true });
    if (mode !== 0o600) chmodSync(temporary, mode);
    renameWithRetrySync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/**
 * Writes a file atomically and flushes it to the disk, so that it survives a power failure. A long
 * text can be passed in parts, so that other work can run in between.
 */
export async function writeFileDurably(
  path: string,
  text: string | Uint8Array | Iterable<string>,
  mode = 0o600,
): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, text, { mode: 0o600, flag: 'wx', flush: true });
    if (mode !== 0o600) await chmod(temporary, mode);
    renameWithRetrySync(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
  await flushFolder(dirname(path));
}

/**
 * Deletes the temporary files that the functions above have left in a folder because the app was
 * killed. Call at the start, before anything writes there.
 */
export function removeTemporaryFiles(folder: string): void {
  try {
    const names = readdirSync(folder).filter((name) => /\.[\da-f-]{36}\.tmp$/.test(name));
    for (const name of names) rmSync(join(folder, name), { force: true });
  } catch {
    // Remaining temporary files only take space.
  }
}

/** Flushes a folder's entries to the disk. Otherwise a power failure could undo a rename. */
export async function flushFolder(path: string): Promise<void> {
  // Windows cannot open folders.
  if (process.platform === 'win32') return;
  await using folder = await open(path, 'r');
  await folder.sync();
}

/**
 * Flushes a file to the disk. On Windows, this is not possible for a read-only file, which is then
 * left to the system.
 */
export async function flushFile(path: string, platform = process.platform): Promise<void> {
  try {
    await using file = await open(path, platform === 'win32' ? 'r+' : 'r');
    await file.sync();
  } catch (error) {
    if (platform !== 'win32' || errorCode(error) !== 'EPERM') throw error;
  }
}

/**
 * Copies a file atomically, even to another disk. If the app is killed, a hidden file that ends in
 * ".part" stays next to the target. Without `flush`, a power failure can leave an empty copy.
 */
export async function copyFileAtomic(
  source: string,
  target: string,
  { flush = false }: { readonly flush?: boolean } = {},
): Promise<void> {
  // Not derived from the target's name, which may already have the maximum length.
  const temporary = join(dirname(target), `.${randomUUID()}.part`);
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    if (flush) await flushFile(temporary);
    renameWithRetrySync(temporary, target);
  } finally {
    await rm(temporary, { force: true });
  }
}

/** These waits block the process, so their sum must stay too short to notice. */
const RETRY_DELAYS_MS = [10, 20, 40, 80, 160];

/** Renames a small file. Retries on Windows, where virus scanners lock new files for a moment. */
export function renameWithRetrySync(
  temporary: string,
  path: string,
  [retryDelay, ...laterDelays] = RETRY_DELAYS_MS,
): void {
  try {
    renameSync(temporary, path);
  } catch (error) {
    if (!isTemporarilyLocked(error) || retryDelay === undefined) throw error;
    sleepSync(retryDelay);
    renameWithRetrySync(temporary, path, laterDelays);
  }
}

/**
 * Renames a program, a folder or a large file. Retries for three seconds on Windows, because virus
 * scanners lock these for longer than small files.
 */
export async function renameWithRetry(temporary: string, path: string): Promise<void> {
  for (const retryDelay of [100, 200, 400, 800, 1600, undefined]) {
    try {
      return await rename(temporary, path);
    } catch (error) {
      if (!isTemporarilyLocked(error) || retryDelay === undefined) throw error;
      await delay(retryDelay);
    }
  }
}

function isTemporarilyLocked(error: unknown): boolean {
  return (
    process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(errorCodeOrUnknown(error))
  );
}
