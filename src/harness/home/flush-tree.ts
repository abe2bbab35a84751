import { execFile } from 'node:child_process';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { flushFolder } from '../../common/atomic-files.ts';
import { errorCode } from '../../common/errors.ts';
import { unlessMissing } from '../../common/files.ts';
import { inParallel } from '../../common/in-parallel.ts';
import type { CopyPlan } from './copy-tree.ts';

/** Settles when a copy is on the disk whole: a power cut would otherwise leave files without content. */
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
 * Much faster than file by file, for each of which macOS would also wait for the disk's own cache: minutes
 * for some thousands. There it only begins what is left to write, which is little: a copy shares its blocks
 * with the original. False where there is no such tool.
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

async function flushFile(path: string, platform: NodeJS.Platform): Promise<void> {
  try {
    await using file = await open(path, platform === 'win32' ? 'r+' : 'r');
    await file.sync();
  } catch (error) {
    // Windows flushes only what can be written, and a copy is as read-only as its original.
    if (platform !== 'win32' || errorCode(error) !== 'EPERM') throw error;
  }
}
