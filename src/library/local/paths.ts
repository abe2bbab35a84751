import { isAbsolute, resolve } from 'node:path';
import { isText } from '../../common/records.ts';

const MAX_LIBRARY_PATHS = 1000;
const MAX_LIBRARY_PATH_LENGTH = 32_767;

/** A path that a page names. Throws what the page is then told. */
export function libraryPathOf(value: unknown): string {
  const isPath =
    isText(value) &&
    value.length <= MAX_LIBRARY_PATH_LENGTH &&
    !value.includes('\0') &&
    isAbsolute(value);
  if (!isPath) throw new Error('An absolute file path is required.');
  return value;
}

/** The same for several, each of them once. */
export function libraryPathsOf(value: unknown): readonly string[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_LIBRARY_PATHS) {
    throw new Error(`Between 1 and ${MAX_LIBRARY_PATHS} file paths are required.`);
  }
  return [...new Set(value.map(libraryPathOf))];
}

/** Whether the path is written as the system itself would write it: then it has no second spelling. */
export function isNormalizedPath(path: string): boolean {
  return resolve(path) === path;
}
