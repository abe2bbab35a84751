import { withTimeout } from '../../common/with-timeout.ts';
import type { NetworkFetch } from '../../platform/index.ts';

/** So much of the answer is kept: the start of a failure names it. */
const ANSWER_LIMIT = 4096;
const PROGRESS_POLL_MS = 250;
const STALL_MS = 60_000;

/** Brings bytes to an address in the object storage. Any answer is one; judging it is the caller's. */
export type StoragePut = (
  request: StoragePutRequest,
) => Promise<{ readonly status: number; readonly body: string }>;

export interface StoragePutRequest {
  readonly url: string;
  /** As they were signed. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array;
  /** The only limit in time. */
  readonly signal: AbortSignal;
  /** Told at a steady pace how many bytes are on their way. */
  readonly onProgress: (sentBytes: number) => void;
}

export function netStoragePut(fetch: NetworkFetch): StoragePut {
  return async ({ url, headers, body, signal, onProgress }) => {
    const isLength = ([name]: readonly [string, string]) => name.toLowerCase() === 'content-length';
    const signed = Object.entries(headers);
    if (signed.some((header) => isLength(header) && header[1] !== String(body.length))) {
      throw new Error('the body is not the signed length');
    }
    let sent = 0;
    const reports = setInterval(() => onProgress(sent), PROGRESS_POLL_MS);
    const response = await fetch(url, {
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
    return { status: response.status, body: await startOf(response) };
  };
}

async function startOf({ body }: Response): Promise<string> {
  const kept: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    if (size < ANSWER_LIMIT) kept.push(piece);
    size += piece.length;
  }
  return Buffer.concat(kept).toString().slice(0, ANSWER_LIMIT);
}

/** The status is that of a storage that refused. */
type Stored =
  | { readonly kind: 'stored' }
  | { readonly kind: 'offline' | 'storage-unavailable'; readonly status?: number };

/** Goes on for as long as bytes leave. */
export async function store(put: StoragePut, request: StoragePutRequest): Promise<Stored> {
  const { body, signal, onProgress } = request;
  const limit = { milliseconds: STALL_MS, exceeded: () => new Error('It stalls.'), signal };
  let most = 0;
  const answer = await withTimeout(limit, (end, restartTimeout) =>
    put({
      ...request,
      signal: end,
      onProgress(sent) {
        if (sent <= most) return;
        most = sent;
        restartTimeout();
        onProgress(Math.min(sent, body.length));
      },
    }),
  ).catch(() => undefined);
  if (!answer) return { kind: 'offline' };
  const { status, body: text } = answer;
  const isThere = status === 409 && text.includes('<Code>FileAlreadyExists</Code>');
  if (isThere || (status >= 200 && status < 300)) return { kind: 'stored' };
  return { kind: 'storage-unavailable', status };
}
