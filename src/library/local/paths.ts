import { realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { isUnderRoot, unlessMissing } from '../../common/files.ts';
import { isText } from '../../common/records.ts';

const MAX_LIBRARY_PATHS = 1000;
const MAX_LIBRARY_PATH_LENGTH = 32_767;

/** Parses a path from a page. Throws an error for the page if it is invalid. */
export function libraryPathOf(value: unknown): string {
  const isPath =
    isText(value) &&
    value.length <= MAX_LIBRARY_PATH_LENGTH &&
    !value.includes('\0') &&
    isAbsolute(value);
  if (!isPath) throw new Error('An absolute file path is required.');
  return value;
}

/** Parses a list of paths from a page, without duplicates. Throws an error for the page. */
export function libraryPathsOf(value: unknown): readonly string[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_LIBRARY_PATHS) {
    throw new Error(`Between 1 and ${MAX_LIBRARY_PATHS} file paths are required.`);
  }
  return [...new Set(value.map(libraryPathOf))];
}

/** Returns whether a real path is in one of the folders, which may be links or not exist. */
export async function isInFolders(path: string, folders: readonly string[]): Promise<boolean> {
  for (const folder of folders) {
    const realFolder = (await unlessMissing(realpath(folder))) ?? resolve(folder);
    if (isUnderRoot(realFolder, path) || isUnderRoot(folder, path)) return true;
  }
  return false;
}

/** Returns the real path of a file or link, without following the link itself. */
export async function realPathOfEntry(path: string): Promise<string> {
  return join((await unlessMissing(realpath(dirname(path)))) ?? dirname(path), basename(path));
}

/** Returns whether the path is in the form that the operating system uses, without ".." and the like. */
export function isNormalizedPath(path: string): boolean {
  return resolve(path) === path;
}
