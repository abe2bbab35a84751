import type { FileHandle } from 'node:fs/promises';

export type SavedBody =
  | { readonly kind: 'saved'; readonly size: number }
  | { readonly kind: 'too-large' }
  /** It broke off on its way here, or its request was aborted. */
  | { readonly kind: 'network-failed'; readonly error: unknown }
  | { readonly kind: 'disk-failed'; readonly error: unknown };

/**
 * Writes the body of a server's answer into an open file, piece by piece. What has come so far stays
 * there, and the file stays open. `onPiece` hears of each piece, for a limit on silence.
 */
export async function saveBody(
  { body }: Response,
  file: FileHandle,
  maxBytes: number,
  onPiece: () => void = () => {},
): Promise<SavedBody> {
  let size = 0;
  let problem: SavedBody | undefined;
  try {
    for await (const piece of body ?? []) {
      onPiece();
      size += piece.length;
      if (size > maxBytes) problem = { kind: 'too-large' };
      else problem = await write(file, piece);
      // This also cancels the body.
      if (problem) break;
    }
  } catch (error) {
    problem ??= { kind: 'network-failed', error };
  }
  return problem ?? { kind: 'saved', size };
}

async function write(file: FileHandle, piece: Uint8Array): Promise<SavedBody | undefined> {
  try {
    // Unlike `write`, this does not stop half-way.
    await file.writeFile(piece);
    return undefined;
  } catch (error) {
    return { kind: 'disk-failed', error };
  }
}
