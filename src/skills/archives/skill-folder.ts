import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { describeError } from '../../common/errors.ts';
import { isWithin, readFileBounded } from '../../common/files.ts';
import { type SkillFile, skillContentHash } from './content-hash.ts';
import { isSystemFile } from './normalize-files.ts';
import type { ZipEntry } from './read-zip.ts';

/** Far larger than any file of a skill. */
const MAX_FILE_BYTES = 32 * 1024 * 1024;

/** Writes a skill's files into a new folder, and flushes them, because it is renamed afterwards. */
export async function writeSkillFolder(
  folder: string,
  entries: readonly ZipEntry[],
): Promise<void> {
  await mkdir(folder);
  for (const { path, isDirectory, content } of entries) {
    const target = resolve(folder, path);
    if (!isWithin(folder, target)) {
      throw new Error(`Archive path escaped its staging directory: ${path}`);
    }
    await mkdir(isDirectory ? target : dirname(target), { recursive: true });
    if (!isDirectory) await writeFile(target, content, { flag: 'wx', flush: true });
  }
}

/**
 * Returns the content hash of the current files in a skill's folder. Rejects if one is not text.
 */
export async function directoryContentHash(folder: string): Promise<string> {
  const files: SkillFile[] = [];
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(folder, path).replaceAll(sep, '/');
    if (!entry.isFile() || isSystemFile(name)) continue;
    const read = await readFileBounded(path, { maxBytes: MAX_FILE_BYTES });
    if (read.kind !== 'read') {
      throw new Error(read.kind === 'failed' ? describeError(read.error) : read.kind);
    }
    files.push({ path: name, content: read.bytes });
  }
  return skillContentHash(files);
}
