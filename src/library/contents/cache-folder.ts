import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { isSha256, sha256Of } from '../../common/sha256.ts';
import type { FileVersion } from '../contracts.ts';

/** How the names of copies end that are still on their way. */
export const PART = '.part';

/** All copies of a space, whosoever they are. */
const MY_FILES_CACHE_LIMIT_BYTES = 1024 ** 3;

/** Every version of a file is a copy of its own. */
export function cacheName({ id, sha256 }: Pick<FileVersion, 'id' | 'sha256'>): string {
  const name = sha256Of(id).slice(0, 40);
  return isSha256(sha256) ? `${name}.${sha256}` : name;
}

/** Those that an earlier run has left. Settles before this run begins one, and never fails. */
export async function removePartialDownloads(directory: string): Promise<void> {
  const parts = (await filesIn(directory)).filter((path) => path.endsWith(PART));
  await Promise.allSettled(parts.map((path) => rm(path, { force: true })));
}

/**
 * Makes room: the copies that were not used for longest go, but never the one that has just come. Answers
 * how many bytes still fit.
 */
export async function evict(directory: string, kept: string, log: Log): Promise<number> {
  const paths = (await filesIn(directory)).filter((path) => !path.endsWith(PART));
  const looks = await Promise.allSettled(
    paths.map(async (path) => {
      const { size, mtimeMs } = await stat(path);
      return { path, size, usedAt: mtimeMs };
    }),
  );
  const copies = looks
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

/** Every version of these files, in the folder of their owner. */
export async function removeCopies(
  folder: string,
  ids: readonly string[],
  log: Log,
): Promise<void> {
  const gone = new Set(ids.map((id) => cacheName({ id, sha256: null })));
  for (const name of await readdir(folder).catch(() => [])) {
    if (gone.has(name.split('.', 1)[0] ?? '')) await remove(join(folder, name), log);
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
