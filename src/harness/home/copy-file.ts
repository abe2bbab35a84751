import { constants } from 'node:fs';
import { copyFile, open, rm } from 'node:fs/promises';

export interface FileCopy {
  readonly size: number;
  /** Aborts a running copy. */
  readonly signal: AbortSignal;
}

export type CopyFile = (source: string, destination: string, copy: FileCopy) => Promise<void>;

const { COPYFILE_EXCL, COPYFILE_FICLONE, COPYFILE_FICLONE_FORCE } = constants;

/** The system copies faster, but cannot be interrupted, not even by quitting the app. */
const MAX_SYSTEM_COPY_BYTES = 16 * 1024 * 1024;
const CHUNK_BYTES = 1024 * 1024;

/** Copies a file. If the file system supports it, the copy shares its blocks with the original. */
export const cloneFile: CopyFile = async (source, destination, { size, signal }) => {
  signal.throwIfAborted();
  if (size <= MAX_SYSTEM_COPY_BYTES) {
    return copyFile(source, destination, COPYFILE_EXCL | COPYFILE_FICLONE);
  }
  try {
    await copyFile(source, destination, COPYFILE_EXCL | COPYFILE_FICLONE_FORCE);
  } catch {
    await copyInChunks(source, destination, signal);
  }
};

async function copyInChunks(
  source: string,
  destination: string,
  signal: AbortSignal,
): Promise<void> {
  await using from = await open(source);
  const { mode } = await from.stat();
  await using to = await open(destination, 'wx', mode);
  try {
    await to.chmod(mode);
    const chunk = Buffer.allocUnsafe(CHUNK_BYTES);
    for (;;) {
      signal.throwIfAborted();
      const { bytesRead } = await from.read(chunk);
      if (bytesRead === 0) return;
      await to.writeFile(chunk.subarray(0, bytesRead));
    }
  } catch (error) {
    await rm(destination, { force: true }).catch(() => undefined);
    throw error;
  }
}
