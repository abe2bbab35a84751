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

interface ReceiveOptions {
  readonly request: NetworkFetch;
  /** Address of the storage server. Anyone who knows it can read the file, so it must not be logged. */
  readonly address: string;
  readonly file: FileVersion;
  /** Path of a new file. Its folder is created if necessary. */
  readonly path: string;
  readonly signal: AbortSignal;
  readonly log: Log;
}

/**
 * Downloads a file to the disk and checks its content. Never rejects. When it resolves, nothing writes any
 * more. The caller deletes an incomplete file.
 */
export async function receive(options: ReceiveOptions): Promise<'ok' | ContentFailure> {
  const { file, path, signal, log } = options;
  const exceeded = () => new DOMException('The download has stalled.', 'TimeoutError');
  const limit = { milliseconds: STALL_MS, exceeded, signal };
  let transferred: Promise<'ok' | ContentFailure> = Promise.resolve('offline');
  await withTimeout(limit, (timeoutSignal, restartTimeout) => {
    transferred = transfer({ ...options, signal: timeoutSignal }, restartTimeout);
    return transferred;
  }).catch(() => undefined);
  const result = await transferred;
  if (result !== 'ok' || (await hasContentHash(path, file.sha256))) return result;
  log('download content version mismatch');
  return 'download-incomplete';
}

async function transfer(
  { request, address, file: { byteSize }, path, signal, log }: ReceiveOptions,
  restartTimeout: () => void,
): Promise<'ok' | ContentFailure> {
  let response: Response;
  try {
    response = await request(address, { signal });
  } catch (error) {
    log(`download did not reach storage (${errorClassOf(error)})`);
    return 'offline';
  }
  const discardResponse = () => response.body?.cancel().catch(() => undefined);
  if (!response.ok) {
    log(`download refused by storage (${response.status})`);
    await discardResponse();
    return 'storage-unavailable';
  }
  const declared = response.headers.get('content-length');
  if (declared !== null && Number(declared) !== byteSize) {
    await discardResponse();
    return 'download-incomplete';
  }
  let copy: FileHandle;
  try {
    await mkdir(dirname(path), { recursive: true });
    copy = await open(path, 'wx');
  } catch (error) {
    log(`cache not writable (${errorClassOf(error)})`);
    await discardResponse();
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
