import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { saveBody } from '../../common/save-body.ts';
import { hasContentHash } from '../../common/sha256.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type { NetworkFetch } from '../../platform/index.ts';
import type { FileVersion } from '../contracts.ts';
import type { ContentFailure } from '../records.ts';

const STALL_MS = 60_000;

interface Arrival {
  readonly fetch: NetworkFetch;
  /** In the object storage. It opens the file to everybody, and so is never logged. */
  readonly address: string;
  readonly file: FileVersion;
  /** A new one, with the folder that it is in. */
  readonly path: string;
  readonly signal: AbortSignal;
  readonly log: Log;
}

/**
 * Brings the content of a file to a new place on the disk, piece by piece, and checks it there. When
 * this settles, nothing writes any more; what has come of a failed one is left to the caller.
 */
export async function receive(arrival: Arrival): Promise<'ok' | ContentFailure> {
  const { file, path, signal, log } = arrival;
  const exceeded = () => new DOMException('Nothing came for too long.', 'TimeoutError');
  const limit = { milliseconds: STALL_MS, exceeded, signal };
  let transferred: Promise<'ok' | ContentFailure> = Promise.resolve('offline');
  await withTimeout(limit, (end, restartTimeout) => {
    transferred = transfer({ ...arrival, signal: end }, restartTimeout);
    return transferred;
  }).catch(() => undefined);
  const result = await transferred;
  if (result !== 'ok' || (await hasContentHash(path, file.sha256))) return result;
  log('download content version mismatch');
  return 'download-incomplete';
}

async function transfer(
  { fetch, address, file: { byteSize }, path, signal, log }: Arrival,
  restartTimeout: () => void,
): Promise<'ok' | ContentFailure> {
  let response: Response;
  try {
    response = await fetch(address, { signal });
  } catch (error) {
    log(`download did not reach storage (${errorClassOf(error)})`);
    return 'offline';
  }
  const leave = () => response.body?.cancel().catch(() => undefined);
  if (!response.ok) {
    log(`download refused by storage (${response.status})`);
    await leave();
    return 'storage-unavailable';
  }
  const declared = response.headers.get('content-length');
  if (declared !== null && Number(declared) !== byteSize) {
    await leave();
    return 'download-incomplete';
  }
  let copy: FileHandle;
  try {
    await mkdir(dirname(path), { recursive: true });
    copy = await open(path, 'wx');
  } catch (error) {
    log(`cache not writable (${errorClassOf(error)})`);
    await leave();
    return 'write-failed';
  }
  const body = await saveBody(response, copy, byteSize, restartTimeout).finally(() => copy.close());
  switch (body.kind) {
    case 'network-failed':
      log(`download broke off (${errorClassOf(body.error)})`);
      return 'offline';
    case 'disk-failed':
      log(`cache write failed (${errorClassOf(body.error)})`);
      return 'write-failed';
    case 'too-large':
      return 'download-incomplete';
    case 'saved':
      return body.size === byteSize ? 'ok' : 'download-incomplete';
  }
}
