import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { codeOrMessageOf, errorCode } from './errors.ts';

/** The last lines of a log file, with any secrets that they contain. */
export type FileTail =
  | { readonly status: 'ok'; readonly lines: readonly string[] }
  | { readonly status: 'missing'; readonly lines: readonly [] }
  | { readonly status: 'unreadable'; readonly lines: readonly []; readonly error: string };

/** Maximum number of bytes to read from the end of a log. */
export const TAIL_BYTES = 1024 * 1024;

/** Reads the last lines of a file. Synchronous, because the process may be about to exit. */
export function tailFile(path: string, count: number): FileTail {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const { size } = fstatSync(file);
    const from = Math.max(0, size - TAIL_BYTES);
    const buffer = Buffer.alloc(size - from);
    const bytesRead = readSync(file, buffer, 0, buffer.length, from);
    const lines = buffer.toString('utf8', 0, bytesRead).split(/\r?\n/);
    // The first line may be incomplete, and `redact` would not recognize half of a secret.
    if (from > 0) lines.shift();
    if (lines.at(-1) === '') lines.pop();
    return { status: 'ok', lines: lines.slice(-count) };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { status: 'missing', lines: [] };
    return { status: 'unreadable', lines: [], error: codeOrMessageOf(error) };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
