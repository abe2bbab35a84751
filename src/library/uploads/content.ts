import { type FileContent, readFileBounded } from '../../common/files.ts';
import { isText } from '../../common/records.ts';
import { sha256OfBytes } from '../../common/sha256.ts';
import type { UploadFailure } from '../records.ts';

/** All of an upload's bytes: the server wants their hash first, and the storage gets them in one go. */
export interface Content {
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

/** Of a local file, given by its path, or of bytes that lie in no file. */
export async function readContent(
  source: string | Uint8Array,
  { maxBytes, followLink, signal }: ReadOptions,
): Promise<
  | { readonly kind: 'read'; readonly content: Content }
  | { readonly kind: 'failed'; readonly failure: UploadFailure; readonly size?: number }
> {
  const found = isText(source)
    ? await readFileBounded(source, { maxBytes, followLink, checkModifiedTime: true, signal })
    : measure(source, maxBytes);
  if (found.kind === 'read') {
    const { bytes } = found;
    return { kind: 'read', content: { bytes, sha256: await sha256OfBytes(bytes) } };
  }
  const failure = FAILURES[found.kind];
  return { kind: 'failed', failure, ...(found.kind === 'too-large' && { size: found.size }) };
}

function measure(bytes: Uint8Array, maxBytes: number): FileContent {
  const size = bytes.length;
  return size > maxBytes ? { kind: 'too-large', size } : { kind: 'read', bytes };
}
