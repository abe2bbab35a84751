import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { codeOrMessageOf, errorCode } from './errors.ts';

/** The end of a log file, as it stands there. */
export type FileTail =
  | { readonly status: 'ok'; readonly lines: readonly string[] }
  | { readonly status: 'missing'; readonly lines: readonly [] }
  | { readonly status: 'unreadable'; readonly lines: readonly []; readonly error: string };

/** No log is read further back than this. */
export const TAIL_BYTES = 1024 * 1024;

/** At once: the process may be ending. */
export function tailFile(path: string, count: number): FileTail {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const { size } = fstatSync(file);
    const from = Math.max(0, size - TAIL_BYTES);
    const buffer = Buffer.alloc(size - from);
    const bytesRead = readSync(file, buffer, 0, buffer.length, from);
    const lines = buffer.toString('utf8', 0, bytesRead).split(/\r?\n/);
    // Half of the first line is not there, perhaps with half a secret that nothing would know for one.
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
