import { type AppServerAccess, openAppServerStream } from '../../account/index.ts';
import { discardBody } from '../../common/discard-body.ts';
import { failureOfStatus } from '../parse-responses.ts';
import type { CloudSpaceResult } from '../records.ts';

/** Timeout for a whole upload or download of any size. */
export const DEFAULT_TRANSFER_TIMEOUT_MS = 10 * 60_000;
const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

export interface AttachmentRequest {
  readonly access: AppServerAccess;
  readonly id: string;
  /** True to save the file, false to show a preview. */
  readonly download: boolean;
  /** Returns false once the caller no longer wants the result. */
  readonly alive: () => boolean;
  /** Aborted when the app quits. */
  readonly signal: AbortSignal;
}

/**
 * Requests an attachment and passes the response to `read`, with one timeout for both. `isCurrent`
 * tells whether the same user is still signed in.
 */
export async function receiveAttachment<Value>(
  { access, id, download, alive, signal }: AttachmentRequest,
  read: (response: Response, isCurrent: () => boolean) => Promise<CloudSpaceResult<Value>>,
): Promise<CloudSpaceResult<Value>> {
  const timeout = new AbortController();
  const abortOnTimeout = () => timeout.abort(new DOMException('It took too long.', 'TimeoutError'));
  const transferTimer = setTimeout(abortOnTimeout, DEFAULT_TRANSFER_TIMEOUT_MS);
  const responseTimer = setTimeout(abortOnTimeout, DEFAULT_REQUEST_TIMEOUT_MS);
  try {
    const result = await openAppServerStream(access, {
      path: ['attachments', id],
      query: download ? { download: 1 } : {},
      headers: { accept: download ? '*/*' : 'image/*' },
      signal: AbortSignal.any([timeout.signal, signal]),
      mayLeaveOrigin: true,
      alive,
    });
    clearTimeout(responseTimer);
    if (result.kind === 'signed-out') return result;
    if (result.kind === 'unreachable') return { kind: 'offline' };
    const { response, stillCurrent } = result;
    if (!response.ok) {
      discardBody(response);
      return { kind: failureOfStatus(response.status) };
    }
    try {
      return await read(response, stillCurrent);
    } catch {
      // The connection failed or the transfer timed out.
      return stillCurrent() ? { kind: 'offline' } : { kind: 'signed-out' };
    }
  } finally {
    clearTimeout(transferTimer);
    clearTimeout(responseTimer);
  }
}
