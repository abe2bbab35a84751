import type { FileHandle } from 'node:fs/promises';

export type SavedBody =
  | { readonly kind: 'saved'; readonly size: number }
  | { readonly kind: 'too-large' }
  /** The connection failed, or the request was aborted. */
  | { readonly kind: 'network-failed'; readonly error: unknown }
  | { readonly kind: 'disk-failed'; readonly error: unknown };

/**
 * Writes a response's body into an open file. The caller must close the file, and delete it after a
 * failure. `onChunk` is called for each chunk, for example to restart a timeout.
 */
export async function saveBody(
  { body }: Response,
  file: FileHandle,
  maxBytes: number,
  onChunk: () => void = () => {},
): Promise<SavedBody> {
  let size = 0;
  let problem: SavedBody | undefined;
  try {
    for await (const chunk of body ?? []) {
      onChunk();
      size += chunk.length;
      if (size > maxBytes) problem = { kind: 'too-large' };
      else problem = await write(file, chunk);
      // Leaving the loop also cancels the body.
      if (problem) break;
    }
  } catch (error) {
    problem ??= { kind: 'network-failed', error };
  }
  return problem ?? { kind: 'saved', size };
}

async function write(file: FileHandle, chunk: Uint8Array): Promise<SavedBody | undefined> {
  try {
    // Unlike `write`, this always writes the whole chunk.
    await file.writeFile(chunk);
    return undefined;
  } catch (error) {
    return { kind: 'disk-failed', error };
  }
}
