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

/** Whether anything stands there, be it a link that leads nowhere. Rejects when nobody can tell. */
export async function exists(path: string): Promise<boolean> {
  return (await unlessMissing(lstat(path))) !== undefined;
}

/** The text of a file, or nothing without one. A file that cannot be read rejects. */
export function readIfPresent(path: string): Promise<string | undefined> {
  return unlessMissing(readFile(path, 'utf8'));
}

/**
 * The same for a text that is to be changed and written back. Also rejects what is not UTF-8: letters
 * of it would be lost.
 */
export async function readForChange(path: string): Promise<string | undefined> {
  const bytes = await unlessMissing(readFile(path));
  return bytes && new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
}

/** What reading a whole file comes to. */
export type FileContent =
  | { readonly kind: 'read'; readonly bytes: Uint8Array }
  | { readonly kind: 'too-large'; readonly size: number }
  /** A folder, a pipe, or a link that is not to be followed. */
  | { readonly kind: 'not-a-file' }
  /** Somebody has written to it meanwhile. */
  | { readonly kind: 'changed' }
  /** With the system's error, or the signal's reason. */
  | { readonly kind: 'failed'; readonly error: unknown };

/** So much is read at once: then others get a turn, and the signal is looked at. */
const PIECE_BYTES = 4 * 1024 * 1024;

/** Reads a file whole, once, unless it is larger than the bound. Never fails. */
export async function readFileBounded(
  path: string,
  options: {
    readonly maxBytes: number;
    /** A link at the end of the path is followed only then. */
    readonly followLink?: boolean;
    /** Some programs write into the middle of a file. Then its length tells nothing, but its time does. */
    readonly steady?: boolean;
    readonly signal?: AbortSignal;
  },
): Promise<FileContent> {
  const { maxBytes, followLink = false, steady = false, signal } = options;
  // Not on every system. Without the second, opening a pipe waits until somebody writes to it.
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  let file: FileHandle | undefined;
  try {
    file = await open(path, O_RDONLY | O_NONBLOCK | (followLink ? 0 : O_NOFOLLOW));
    const stats = await file.stat();
    if (!stats.isFile()) return { kind: 'not-a-file' };
    const { size, mtimeMs } = stats;
    if (size > maxBytes) return { kind: 'too-large', size };
    const bytes = Buffer.allocUnsafeSlow(size);
    for (let position = 0; position < size; ) {
      signal?.throwIfAborted();
      const length = Math.min(PIECE_BYTES, size - position);
      const { bytesRead } = await file.read(bytes, position, length, position);
      if (bytesRead === 0) return { kind: 'changed' };
      position += bytesRead;
    }
    const { bytesRead: more } = await file.read(Buffer.alloc(1), 0, 1, size);
    if (more > 0 && size === maxBytes) return { kind: 'too-large', size: size + 1 };
    const isSame = more === 0 && (!steady || (await file.stat()).mtimeMs === mtimeMs);
    return isSame ? { kind: 'read', bytes } : { kind: 'changed' };
  } catch (error) {
    return errorCode(error) === 'ELOOP' ? { kind: 'not-a-file' } : { kind: 'failed', error };
  } finally {
    await file?.close().catch(() => {});
  }
}

/** Fills the bytes with what stands in the file from there on; answers how many there were. */
export async function readInto(bytes: Uint8Array, file: FileHandle, start = 0): Promise<number> {
  let length = 0;
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return length;
}

/** Makes a folder with all around it. A file that stands there is set aside. */
export async function ensureFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    await rename(path, `${path}.damaged-${Date.now()}`);
    await mkdir(path, { recursive: true });
  }
}

/** Removes whatever stands there, without following links. Nothing there is fine. */
export function removeTree(path: string): Promise<void> {
  // Windows keeps files locked for a moment after their program has gone.
  return rm(path, { recursive: true, force: true, maxRetries: 9 });
}

/**
 * The same for a folder that may lie elsewhere, with a link in its place: a person has moved it to
 * another disk. What is linked from within it stays.
 */
export async function removeMovedTree(path: string): Promise<void> {
  const isLink = (await unlessMissing(lstat(path)))?.isSymbolicLink();
  const target = isLink && (await unlessMissing(realpath(path)));
  if (target) {
    const names = (await unlessMissing(readdir(target))) ?? [];
    await settleAll(names.map((name) => removeTree(join(target, name))));
    // The root of a disk stays, empty.
    await rmdir(target).catch(() => undefined);
  }
  await removeTree(path);
}

/** Removes a tree where nothing depends on it; answers whether the place is free. */
export async function removeTreeIfPossible(path: string): Promise<boolean> {
  await removeTree(path).catch(() => undefined);
  return !(await exists(path).catch(() => true));
}

/** Turns "there is no such file" into an answer. */
export async function unlessMissing<Value>(asked: Promise<Value>): Promise<Value | undefined> {
  try {
    return await asked;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Whether the path stands in the folder, or is the folder itself. */
export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * The same for what is refused there: names that differ in letter case alone lead to one place on most
 * systems.
 */
export function isUnderRoot(root: string, path: string): boolean {
  const folded = (name: string) => (process.platform === 'linux' ? name : name.toLowerCase());
  return isWithin(folded(resolve(root)), folded(path));
}
