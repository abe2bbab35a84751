import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { flushFile, flushFolder } from '../../common/atomic-files.ts';
import { unlessMissing } from '../../common/files.ts';
import { inParallel } from '../../common/in-parallel.ts';
import type { CopyPlan } from './copy-tree.ts';

/**
 * Resolves when a copy is completely on the disk. Otherwise, a power cut could leave empty files.
 */
export async function flushTree(
  folder: string,
  { files, folders }: Pick<CopyPlan, 'files' | 'folders'>,
  { platform, signal }: { readonly platform: NodeJS.Platform; readonly signal: AbortSignal },
): Promise<void> {
  if (platform !== 'win32' && (await flushDisk(folder, signal))) return;
  await inParallel(files, async ({ path }) => {
    signal.throwIfAborted();
    await unlessMissing(flushFile(join(folder, path), platform));
  });
  for (const path of ['', ...folders]) await flushFolder(join(folder, path));
}

/**
 * Flushes the whole disk, which is much faster than file by file. On macOS, each file would also
 * wait for the disk's own cache, which takes minutes for thousands of files. There, this command
 * only starts to write, but little is left to write: a copy shares its blocks with the original.
 * Returns false if the command is missing.
 */
async function flushDisk(folder: string, signal: AbortSignal): Promise<boolean> {
  try {
    await promisify(execFile)('sync', ['-f', folder], { signal });
    return true;
  } catch {
    signal.throwIfAborted();
    return false;
  }
}
