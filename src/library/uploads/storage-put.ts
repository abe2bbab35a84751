import { withTimeout } from '../../common/with-timeout.ts';
import type { NetworkFetch } from '../../platform/index.ts';

/** Number of characters to keep of a response. An error code is at its start. */
const ANSWER_LIMIT = 4096;
const PROGRESS_POLL_MS = 250;
const STALL_MS = 60_000;

/** Sends bytes to an address of the storage server. Resolves with the response whatever its status. */
export type StoragePut = (
  request: StoragePutRequest,
) => Promise<{ readonly status: number; readonly body: string }>;

export interface StoragePutRequest {
  readonly url: string;
  /** Headers from the app server. The address is only valid together with them. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array;
  /** There is no other timeout. */
  readonly signal: AbortSignal;
  /** Called at regular intervals with the number of sent bytes. */
  readonly onProgress: (sentBytes: number) => void;
}

export function netStoragePut(request: NetworkFetch): StoragePut {
  return async ({ url, headers, body, signal, onProgress }) => {
    const isLength = ([name]: readonly [string, string]) => name.toLowerCase() === 'content-length';
    const signed = Object.entries(headers);
    if (signed.some((header) => isLength(header) && header[1] !== String(body.length))) {
      throw new Error('the body is not the signed length');
    }
    let sent = 0;
    const reports = setInterval(() => onProgress(sent), PROGRESS_POLL_MS);
    const response = await request(url, {
      method: 'PUT',
      headers: Object.fromEntries(signed.filter((header) => !isLength(header))),
      body,
      signal,
      redirect: 'error',
      onSent(bytes) {
        sent = bytes;
      },
    }).finally(() => clearInterval(reports));
    onProgress(body.length);
    return { status: response.status, body: await readStart(response) };
  };
}

async function readStart({ body }: Response): Promise<string> {
  const kept: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    if (size < ANSWER_LIMIT) kept.push(piece);
    size += piece.length;
  }
  return Buffer.concat(kept).toString().slice(0, ANSWER_LIMIT);
}

/** `status` is set if the storage server refused the content. */
type PutResult =
  | { readonly kind: 'stored' }
  | { readonly kind: 'offline' | 'storage-unavailable'; readonly status?: number };

/** Sends bytes to the storage server. Fails if no byte was sent for a minute. */
export async function putToStorage(
  put: StoragePut,
  request: StoragePutRequest,
): Promise<PutResult> {
  const { body, signal, onProgress } = request;
  const limit = {
    milliseconds: STALL_MS,
    exceeded: () => new Error('The upload has stalled.'),
    signal,
  };
  let mostSent = 0;
  const stored = await withTimeout(limit, (timeoutSignal, restartTimeout) =>
    put({
      ...request,
      signal: timeoutSignal,
      onProgress(sent) {
        if (sent <= mostSent) return;
        mostSent = sent;
        restartTimeout();
        onProgress(Math.min(sent, body.length));
      },
    }),
  ).catch(() => undefined);
  if (!stored) return { kind: 'offline' };
  const { status, body: text } = stored;
  const isStoredAlready = status === 409 && text.includes('<Code>FileAlreadyExists</Code>');
  if (isStoredAlready || (status >= 200 && status < 300)) return { kind: 'stored' };
  return { kind: 'storage-unavailable', status };
}
