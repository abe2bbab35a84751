import type { IncomingMessage } from 'node:http';
import { type Duplex, pipeline, type Readable } from 'node:stream';
import * as zlib from 'node:zlib';

const { Z_SYNC_FLUSH, BROTLI_OPERATION_FLUSH, ZSTD_e_flush } = zlib.constants;

/**
 * By content encoding. As browsers do, they take a body whose packing was never finished, and an empty
 * one: whether it has come whole is told by the connection.
 */
const UNPACKERS = new Map<string, () => Duplex>([
  ['gzip', () => zlib.createGunzip({ finishFlush: Z_SYNC_FLUSH })],
  ['deflate', () => zlib.createInflate({ finishFlush: Z_SYNC_FLUSH })],
  ['br', () => zlib.createBrotliDecompress({ finishFlush: BROTLI_OPERATION_FLUSH })],
  ['zstd', () => zlib.createZstdDecompress({ finishFlush: ZSTD_e_flush })],
]);

/** The body of an answer, unpacked if its server has packed it; else the answer itself. */
export function decompressBody(answer: IncomingMessage): Readable {
  const unpacker = UNPACKERS.get(answer.headers['content-encoding'] ?? '');
  return unpacker ? pipeline(answer, unpacker(), () => {}) : answer;
}
