import type { IncomingMessage } from 'node:http';
import { type Duplex, pipeline, type Readable } from 'node:stream';
import * as zlib from 'node:zlib';

const { Z_SYNC_FLUSH, BROTLI_OPERATION_FLUSH, ZSTD_e_flush } = zlib.constants;

/**
 * Decompressors by content encoding. Like browsers, they accept an empty or unfinished body: the
 * connection tells whether the body is complete.
 */
const DECOMPRESSORS = new Map<string, () => Duplex>([
  ['gzip', () => zlib.createGunzip({ finishFlush: Z_SYNC_FLUSH })],
  ['deflate', () => zlib.createInflate({ finishFlush: Z_SYNC_FLUSH })],
  ['br', () => zlib.createBrotliDecompress({ finishFlush: BROTLI_OPERATION_FLUSH })],
  ['zstd', () => zlib.createZstdDecompress({ finishFlush: ZSTD_e_flush })],
]);

/** Returns the response's body, decompressed if it has a known content encoding. */
export function decompressBody(response: IncomingMessage): Readable {
  const createDecompressor = DECOMPRESSORS.get(response.headers['content-encoding'] ?? '');
  return createDecompressor ? pipeline(response, createDecompressor(), () => {}) : response;
}
