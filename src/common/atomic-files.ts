import { randomUUID } from 'node:crypto';
import { chmodSync, constants, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { chmod, copyFile, open, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCodeOrUnknown } from './errors.ts';
import { parseJsonObject } from './records.ts';
import { sleepSync } from './wait.ts';

/** The object in a state file; null when there is none that can be read. */
export function readJsonObject(path: string): Record<string, unknown> | null {
  try {
    return parseJsonObject(readFileSync(path, 'utf8'));
  } catch {
    return null;
  }
}

/** Writes a small state file whole: a reader sees the old content or the new, never half of it. */
export function writeJsonAtomic(path: string, value: unknown): void {
  writeTextAtomic(path, JSON.stringify(value));
}

/** The same for text that is not compact JSON. */
export function writeTextAtomic(path: string, text: string, mode = 0o600): void {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, text, { mode: 0o600, flag: 'wx' });
    if (mode !== 0o600) chmodSync(temporary, mode);
    renameWithRetrySync(temporary, path);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/**
 * The same for what must outlast a power cut: it is on the disk when this settles. A long text may come
 * in pieces, between which others get a turn.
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

/** Settles when the names in the folder are on the disk too: a renamed file would have its old one. */
export async function flushFolder(path: string): Promise<void> {
  // Windows opens no folders.
  if (process.platform === 'win32') return;
  await using folder = await open(path, 'r');
  await folder.sync();
}

/**
 * Copies a file so that the target is the old one or the whole new one, also on another disk. A killed
 * run leaves a hidden file beside it that ends in ".part".
 */
export async function copyFileAtomic(source: string, target: string): Promise<void> {
  // Not named after the target, whose name may be as long as names can be.
  const temporary = join(dirname(target), `.${randomUUID()}.part`);
  try {
    await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    renameWithRetrySync(temporary, target);
  } finally {
    await rm(temporary, { force: true });
  }
}

/** In milliseconds; nobody would notice the app stand still for as long as all of them. */
const PAUSES = [10, 20, 40, 80, 160];

/** On Windows nobody can move a file, or take its place, while a virus scanner looks into it. */
export function renameWithRetrySync(
  temporary: string,
  path: string,
  [pause, ...later] = PAUSES,
): void {
  try {
    renameSync(temporary, path);
  } catch (error) {
    if (!isHeld(error) || pause === undefined) throw error;
    sleepSync(pause);
    renameWithRetrySync(temporary, path, later);
  }
}

/** The same for a program, a folder or a large file: to look into those takes seconds. */
export async function renameWithRetry(temporary: string, path: string): Promise<void> {
  for (const pause of [100, 200, 400, 800, 1600, undefined]) {
    try {
      return await rename(temporary, path);
    } catch (error) {
      if (!isHeld(error) || pause === undefined) throw error;
      await delay(pause);
    }
  }
}

function isHeld(error: unknown): boolean {
  return (
    process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(errorCodeOrUnknown(error))
  );
}
