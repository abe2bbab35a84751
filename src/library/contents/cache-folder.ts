import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isSha256, sha256Of } from '../../common/sha256.ts';
import type { FileVersion } from '../contracts.ts';

/** Extension of incomplete downloads. */
export const PART = '.part';

/** Size limit for all copies of one file space. */
const MY_FILES_CACHE_LIMIT_BYTES = 1024 ** 3;

/** Returns the file name of a copy, which differs for each version of a file. */
export function cacheName({ id, sha256 }: Pick<FileVersion, 'id' | 'sha256'>): string {
  const name = sha256Of(id).slice(0, 40);
  return isSha256(sha256) ? `${name}.${sha256}` : name;
}

/** Deletes incomplete downloads of an earlier run. Call before the first download. Never rejects. */
export async function removePartialDownloads(directory: string): Promise<void> {
  const parts = (await filesIn(directory)).filter((path) => path.endsWith(PART));
  await Promise.allSettled(parts.map((path) => rm(path, { force: true })));
}

/**
 * Deletes the copies that were not used for the longest time until the rest fits the size limit. Never
 * deletes the file `kept`. Returns the number of free bytes.
 */
export async function evict(directory: string, kept: string, log: Log): Promise<number> {
  const paths = (await filesIn(directory)).filter((path) => !path.endsWith(PART));
  const results = await Promise.allSettled(
    paths.map(async (path) => {
      const { size, mtimeMs } = await stat(path);
      return { path, size, usedAt: mtimeMs };
    }),
  );
  const copies = results
    .flatMap((look) => (look.status === 'fulfilled' ? [look.value] : []))
    .sort((a, b) => a.usedAt - b.usedAt);
  let total = copies.reduce((sum, { size }) => sum + size, 0);
  for (const { path, size } of copies) {
    if (total <= MY_FILES_CACHE_LIMIT_BYTES) break;
    if (path === kept) continue;
    if (await remove(path, log)) total -= size;
  }
  return MY_FILES_CACHE_LIMIT_BYTES - total;
}

/** Deletes all versions of these files from an owner's folder. */
export async function removeCopies(
  folder: string,
  ids: readonly string[],
  log: Log,
): Promise<void> {
  const names = new Set(ids.map((id) => cacheName({ id, sha256: null })));
  for (const name of await readdir(folder).catch(() => [])) {
    if (names.has(name.split('.', 1)[0] ?? '')) await remove(join(folder, name), log);
  }
}

async function remove(path: string, log: Log): Promise<boolean> {
  try {
    await rm(path, { force: true });
    return true;
  } catch (error) {
    log(`cache could not drop a file (${errorClassOf(error)})`);
    return false;
  }
}

async function filesIn(directory: string): Promise<readonly string[]> {
  const options = { recursive: true, withFileTypes: true } as const;
  const entries = await readdir(directory, options).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
}
