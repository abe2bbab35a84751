import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { isText } from './records.ts';

/** Hashed in a few milliseconds, so that nothing else waits for long. */
const PIECE_BYTES = 1024 * 1024;

/** As 64 lower-case hexadecimal digits. */
export function sha256Of(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

/** The same for bytes of any length: everything else goes on meanwhile. */
export async function sha256OfBytes(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    hash.update(bytes.subarray(start, start + PIECE_BYTES));
    await setImmediate();
  }
  return hash.digest('hex');
}

/** Rejects for a file that cannot be read. */
export async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(path, { highWaterMark: PIECE_BYTES })) {
    hash.update(chunk);
  }
  return hash.digest('hex');
}

export function isSha256(value: unknown): value is string {
  return isText(value) && /^[\da-f]{64}$/.test(value);
}

/** Whether the file holds what is expected; without an expected hash any content will do. */
export async function hasContentHash(
  path: string,
  expected: string | null | undefined,
): Promise<boolean> {
  if (!expected) return true;
  if (!isSha256(expected)) return false;
  return (await sha256OfFile(path).catch(() => undefined)) === expected;
}
