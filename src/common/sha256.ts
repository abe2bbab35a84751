import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { isText } from './records.ts';

/** Small enough to be hashed in a few milliseconds, so that other work is not delayed. */
const CHUNK_BYTES = 1024 * 1024;

/** Returns the hash as 64 lowercase hexadecimal digits. */
export function sha256Of(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

/** Returns the hash of data of any size, without blocking the process. */
export async function sha256OfBytes(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
    hash.update(bytes.subarray(start, start + CHUNK_BYTES));
    await setImmediate();
  }
  return hash.digest('hex');
}

/** Returns the hash of a file. Rejects if the file cannot be read. */
export async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(path, { highWaterMark: CHUNK_BYTES })) {
    hash.update(chunk);
  }
  return hash.digest('hex');
}

export function isSha256(value: unknown): value is string {
  return isText(value) && /^[\da-f]{64}$/.test(value);
}

/** Returns whether the file has the expected hash, or true if no hash is expected. */
export async function hasContentHash(
  path: string,
  expected: string | null | undefined,
): Promise<boolean> {
  if (!expected) return true;
  if (!isSha256(expected)) return false;
  return (await sha256OfFile(path).catch(() => undefined)) === expected;
}
