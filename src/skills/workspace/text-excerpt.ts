import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { errorCodeOrUnknown } from '../../common/errors.ts';
import { readInto } from '../../common/files.ts';

export interface TextExcerpt {
  readonly text: string;
  readonly truncated: boolean;
}

export type TextReadResult =
  | ({ readonly kind: 'read' } & TextExcerpt)
  | { readonly kind: 'missing' | 'not-a-file' }
  | { readonly kind: 'failed'; readonly error: unknown };

/**
 * Reads the beginning of a text file, without cutting a character. Refuses links to devices,
 * because reading them may never end.
 */
export async function readTextExcerpt(path: string, maxBytes: number): Promise<TextReadResult> {
  // Without O_NONBLOCK, opening a pipe waits for a writer. Windows does not have this flag.
  const { O_RDONLY, O_NONBLOCK = 0 } = constants;
  try {
    await using file = await open(path, O_RDONLY | O_NONBLOCK);
    if (!(await file.stat()).isFile()) return { kind: 'not-a-file' };
    const bytes = Buffer.alloc(maxBytes + 1);
    const length = await readInto(bytes, file);
    return { kind: 'read', ...cutText(bytes.toString('utf8', 0, length), maxBytes) };
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCodeOrUnknown(error))) return { kind: 'missing' };
    return { kind: 'failed', error };
  }
}

function cutText(text: string, maxBytes: number): TextExcerpt {
  const bytes = Buffer.from(text);
  if (bytes.length <= maxBytes) return { text, truncated: false };
  let end = maxBytes;
  const isInCharacter = (byte = 0) => (byte & 0b1100_0000) === 0b1000_0000;
  while (isInCharacter(bytes[end])) end -= 1;
  return { text: bytes.toString('utf8', 0, end), truncated: true };
}
