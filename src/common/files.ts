import { lstat, readFile, rm } from 'node:fs/promises';
import { isAbsolute, relative, sep } from 'node:path';
import { errorCode } from './errors.ts';

/** Whether anything stands there, be it a link that leads nowhere. Rejects when nobody can tell. */
export async function exists(path: string): Promise<boolean> {
  return (await unlessMissing(lstat(path))) !== undefined;
}

/** The text of a file, or nothing without one. A file that cannot be read rejects. */
export function readIfPresent(path: string): Promise<string | undefined> {
  return unlessMissing(readFile(path, 'utf8'));
}

/**
 * The same for a text that is to be changed and written back. Also rejects what is not UTF-8: letters
 * of it would be lost.
 */
export async function readForChange(path: string): Promise<string | undefined> {
  const bytes = await unlessMissing(readFile(path));
  return bytes && new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
}

/** Removes whatever stands there, without following links. Nothing there is fine. */
export function removeTree(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 3 });
}

/** The same where nothing depends on it; answers whether the place is free. */
export async function removeTreeIfPossible(path: string): Promise<boolean> {
  await removeTree(path).catch(() => undefined);
  return !(await exists(path).catch(() => true));
}

/** Turns "there is no such file" into an answer. */
export async function unlessMissing<Value>(asked: Promise<Value>): Promise<Value | undefined> {
  try {
    return await asked;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Whether the path stands in the folder, or is the folder itself. */
export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
