import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOrMessageOf, errorCode } from '../../common/errors.ts';

export interface FolderEntry {
  readonly name: string;
  readonly modifiedAt: number;
}

export interface Listing {
  readonly status: 'ok' | 'missing' | 'unreadable';
  /** Present if the status is "unreadable". */
  readonly error?: string;
  readonly entries: readonly FolderEntry[];
}

/** Returns the regular files of a folder whose names pass the test, the newest first. */
export async function newestEntries(
  folder: string,
  isIncluded: (name: string) => boolean,
): Promise<Listing> {
  let names: readonly string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { status: 'missing', entries: [] };
    return { status: 'unreadable', error: codeOrMessageOf(error), entries: [] };
  }
  const entries: FolderEntry[] = [];
  for (const name of names.filter(isIncluded)) {
    // A file can be removed meanwhile.
    const found = await lstat(join(folder, name)).catch(() => undefined);
    if (found?.isFile()) entries.push({ name, modifiedAt: found.mtimeMs });
  }
  return { status: 'ok', entries: entries.toSorted(newestFirst) };
}

export function newestFirst(a: FolderEntry, b: FolderEntry): number {
  return b.modifiedAt - a.modifiedAt || b.name.localeCompare(a.name);
}
