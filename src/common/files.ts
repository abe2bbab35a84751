import { constants } from 'node:fs';
import {
  type FileHandle,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  rmdir,
} from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from './errors.ts';
import { settleAll } from './wait.ts';

/** Returns whether the path exists, even as a broken link. Rejects if this cannot be determined. */
export async function exists(path: string): Promise<boolean> {
  return (await unlessMissing(lstat(path))) !== undefined;
}

/** Reads a text file. Returns undefined if it does not exist, and rejects if it cannot be read. */
export function readIfPresent(path: string): Promise<string | undefined> {
  return unlessMissing(readFile(path, 'utf8'));
}

/**
 * Reads a text file that will be modified and written back. Rejects if it is not valid UTF-8,
 * because the invalid characters would be lost. Returns undefined if the file does not exist.
 */
export async function readForChange(path: string): Promise<string | undefined> {
  const bytes = await unlessMissing(readFile(path));
  return bytes && new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
}

/** Result of reading a whole file. */
export type FileContent =
  | { readonly kind: 'read'; readonly bytes: Uint8Array }
  | { readonly kind: 'too-large'; readonly size: number }
  /** The path is a folder, a pipe, or a link that must not be followed. */
  | { readonly kind: 'not-a-file' }
  /** The file was changed while it was being read. */
  | { readonly kind: 'changed' }
  /** `error` is the system's error or the signal's reason. */
  | { readonly kind: 'failed'; readonly error: unknown };

/** Number of bytes per read. Between reads, other work can run and the signal is checked. */
const CHUNK_BYTES = 4 * 1024 * 1024;

/** Reads a whole file, unless it is larger than `maxBytes`. Never rejects. */
export async function readFileBounded(
  path: string,
  options: {
    readonly maxBytes: number;
    /** Allows the last part of the path to be a link. */
    readonly followLink?: boolean;
    /**
     * Refuses the file if a link has replaced one of its parent folders, even if this happens while
     * the file is being opened. The path must be a real path.
     */
    readonly checkParents?: boolean;
    /** Compares the modification time as well, to detect changes that keep the length. */
    readonly checkModifiedTime?: boolean;
    readonly signal?: AbortSignal;
  },
): Promise<FileContent> {
  const { maxBytes, followLink = false, checkModifiedTime = false, signal } = options;
  const { checkParents = false } = options;
  // Windows lacks the last two flags. Without O_NONBLOCK, opening a pipe would wait for a writer.
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  let file: FileHandle | undefined;
  try {
    file = await open(path, O_RDONLY | O_NONBLOCK | (followLink ? 0 : O_NOFOLLOW));
    const stats = await file.stat();
    if (!stats.isFile()) return { kind: 'not-a-file' };
    if (checkParents && !(await isFileAt(path, file))) return { kind: 'not-a-file' };
    const { size, mtimeMs } = stats;
    if (size > maxBytes) return { kind: 'too-large', size };
    const bytes = Buffer.allocUnsafeSlow(size);
    for (let position = 0; position < size; ) {
      signal?.throwIfAborted();
      const length = Math.min(CHUNK_BYTES, size - position);
      const { bytesRead } = await file.read(bytes, position, length, position);
      if (bytesRead === 0) return { kind: 'changed' };
      position += bytesRead;
    }
    const { bytesRead: more } = await file.read(Buffer.alloc(1), 0, 1, size);
    if (more > 0 && size === maxBytes) return { kind: 'too-large', size: size + 1 };
    const isSame = more === 0 && (!checkModifiedTime || (await file.stat()).mtimeMs === mtimeMs);
    return isSame ? { kind: 'read', bytes } : { kind: 'changed' };
  } catch (error) {
    return errorCode(error) === 'ELOOP' ? { kind: 'not-a-file' } : { kind: 'failed', error };
  } finally {
    await file?.close().catch(() => {});
  }
}

/** Number of checks for a link. It could appear and vanish during one of them, but not all. */
const LOCATION_CHECKS = 10;

/** Returns whether the file is the one at this path, and no link leads there. */
async function isFileAt(path: string, file: FileHandle): Promise<boolean> {
  const opened = await file.stat({ bigint: true });
  for (let check = 0; check < LOCATION_CHECKS; check += 1) {
    if ((await realpath(path)) !== path) return false;
    const found = await lstat(path, { bigint: true });
    if (found.dev !== opened.dev || found.ino !== opened.ino) return false;
  }
  return true;
}

/** Fills `bytes` from the file, beginning at `start`. Returns the number of bytes read. */
export async function readInto(bytes: Uint8Array, file: FileHandle, start = 0): Promise<number> {
  let length = 0;
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return length;
}

/** Creates a folder and its parents. Renames a file that has the folder's name. */
export async function ensureFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    await rename(path, `${path}.damaged-${Date.now()}`);
    await mkdir(path, { recursive: true });
  }
}

/** Deletes a file or a folder without following links. Does nothing if the path does not exist. */
export function removeTree(path: string): Promise<void> {
  // Windows keeps files locked for a moment after their program has exited.
  return rm(path, { recursive: true, force: true, maxRetries: 9 });
}

/**
 * Deletes a folder, even if the user has moved it to another disk and left a link in its place.
 * Links inside the folder are not followed.
 */
export async function removeMovedTree(path: string): Promise<void> {
  const isLink = (await unlessMissing(lstat(path)))?.isSymbolicLink();
  const target = isLink && (await unlessMissing(realpath(path)));
  if (target) {
    const names = (await unlessMissing(readdir(target))) ?? [];
    await settleAll(names.map((name) => removeTree(join(target, name))));
    // The root of a disk cannot be deleted, but it is empty now.
    await rmdir(target).catch(() => undefined);
  }
  await removeTree(path);
}

/** Tries to delete a file or a folder. Returns whether the path is free afterwards. */
export async function removeTreeIfPossible(path: string): Promise<boolean> {
  await removeTree(path).catch(() => undefined);
  return !(await exists(path).catch(() => true));
}

/** Returns the result, or undefined if the operation fails because a file does not exist. */
export async function unlessMissing<Value>(operation: Promise<Value>): Promise<Value | undefined> {
  try {
    return await operation;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Returns whether the path is inside the folder, or is the folder itself. */
export function isWithin(folder: string, path: string): boolean {
  const relativePath = relative(folder, path);
  return relativePath !== '..' && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath);
}

/**
 * Returns whether the path is inside the root, for checks that deny access. Ignores letter case
 * except on Linux, because another spelling would lead to the same file.
 */
export function isUnderRoot(root: string, path: string): boolean {
  const folded = (name: string) => (process.platform === 'linux' ? name : name.toLowerCase());
  return isWithin(folded(resolve(root)), folded(path));
}
