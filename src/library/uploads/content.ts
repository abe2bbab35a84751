import { realpath } from 'node:fs/promises';
import { type FileContent, isWithin, readFileBounded } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { sha256OfBytes } from '../../common/sha256.ts';
import { isInFolders, realPathOfEntry } from '../local/paths.ts';
import type { UploadFailure } from '../records.ts';

/** Content of an upload. It is read at once, because the server needs the hash before the upload. */
export interface UploadContent {
  readonly bytes: Uint8Array;
  readonly sha256: string;
}

interface ReadOptions {
  readonly maxBytes: number;
  /** False to refuse a link instead of reading the file that it leads to. */
  readonly followLink: boolean;
  /** Folder that no link may lead out of. Only affects files in it. */
  readonly root?: string | undefined;
  readonly signal: AbortSignal;
}

const FAILURES = {
  'not-a-file': 'not-a-file',
  changed: 'changed',
  'too-large': 'file-too-large',
  failed: 'read-failed',
} as const satisfies Record<Exclude<FileContent['kind'], 'read'>, UploadFailure>;

/** Reads a local file, or takes the given bytes. */
export async function readContent(
  source: string | Uint8Array,
  options: ReadOptions,
): Promise<
  | { readonly kind: 'read'; readonly content: UploadContent }
  | { readonly kind: 'failed'; readonly failure: UploadFailure; readonly size?: number }
> {
  const found = isText(source)
    ? await readLocal(source, options)
    : checkSize(source, options.maxBytes);
  if (found.kind === 'read') {
    const { bytes } = found;
    return { kind: 'read', content: { bytes, sha256: await sha256OfBytes(bytes) } };
  }
  const failure = FAILURES[found.kind];
  return { kind: 'failed', failure, ...(found.kind === 'too-large' && { size: found.size }) };
}

/** Checks the location at the last moment, because the agent could put a link there at any time. */
async function readLocal(path: string, { root, ...options }: ReadOptions): Promise<FileContent> {
  const { followLink } = options;
  try {
    if (root === undefined || !(await isInFolders(path, [root]))) {
      return await readFileBounded(path, { ...options, checkModifiedTime: true });
    }
    const real = await (followLink ? realpath(path) : realPathOfEntry(path));
    if (!isWithin(await realpath(root), real)) return { kind: 'not-a-file' };
    const checks = { followLink: false, checkParents: true, checkModifiedTime: true };
    return await readFileBounded(real, { ...options, ...checks });
  } catch (error) {
    return { kind: 'failed', error };
  }
}

function checkSize(bytes: Uint8Array, maxBytes: number): FileContent {
  const size = bytes.length;
  return size > maxBytes ? { kind: 'too-large', size } : { kind: 'read', bytes };
}
