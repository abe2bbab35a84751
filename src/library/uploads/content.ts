import { type FileContent, readFileBounded } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { sha256OfBytes } from '../../common/sha256.ts';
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
  { maxBytes, followLink, signal }: ReadOptions,
): Promise<
  | { readonly kind: 'read'; readonly content: UploadContent }
  | { readonly kind: 'failed'; readonly failure: UploadFailure; readonly size?: number }
> {
  const found = isText(source)
    ? await readFileBounded(source, { maxBytes, followLink, checkModifiedTime: true, signal })
    : checkSize(source, maxBytes);
  if (found.kind === 'read') {
    const { bytes } = found;
    return { kind: 'read', content: { bytes, sha256: await sha256OfBytes(bytes) } };
  }
  const failure = FAILURES[found.kind];
  return { kind: 'failed', failure, ...(found.kind === 'too-large' && { size: found.size }) };
}

function checkSize(bytes: Uint8Array, maxBytes: number): FileContent {
  const size = bytes.length;
  return size > maxBytes ? { kind: 'too-large', size } : { kind: 'read', bytes };
}
