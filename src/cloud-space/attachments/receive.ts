import {
  type AppServerAccess,
  authorizedScope,
  encodePath,
  sendAuthorized,
} from '../../account/index.ts';
import type { NetworkFetch } from '../../platform/index.ts';
import { failureOfStatus } from '../parse-responses.ts';
import type { CloudSpaceResult } from '../records.ts';

/** Timeout for a whole upload or download of any size. */
export const DEFAULT_TRANSFER_TIMEOUT_MS = 10 * 60_000;
const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

export interface AttachmentRequest {
  readonly access: Pick<AppServerAccess, 'appOrigin' | 'session'> & {
    readonly fetch: NetworkFetch;
  };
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
  const { session, appOrigin, fetch } = access;
  const scope = authorizedScope(session, appOrigin, alive);
  if (!scope) return { kind: 'signed-out' };
  const path = encodePath(['attachments', id], download ? { download: 1 } : {});
  if (path === undefined) return { kind: 'not-found' };

  const timeout = new AbortController();
  const abortOnTimeout = () => timeout.abort(new DOMException('It took too long.', 'TimeoutError'));
  const transferTimer = setTimeout(abortOnTimeout, DEFAULT_TRANSFER_TIMEOUT_MS);
  const responseTimer = setTimeout(abortOnTimeout, DEFAULT_REQUEST_TIMEOUT_MS);
  try {
    const result = await sendAuthorized<Response>({
      session,
      stillCurrent: scope.stillCurrent,
      send: (token) =>
        fetchWithRedirect(fetch, scope.url(path), {
          signal: AbortSignal.any([timeout.signal, signal]),
          headers: { authorization: `Bearer ${token}`, accept: download ? '*/*' : 'image/*' },
        }),
      unauthorized: ({ status }) => status === 401,
      release: discardBody,
    });
    clearTimeout(responseTimer);
    if (result.kind === 'signed-out') return result;
    const { answer: response } = result;
    if (response.ok) return await read(response, scope.stillCurrent);
    discardBody(response);
    return { kind: failureOfStatus(response.status) };
  } catch {
    // The connection failed, no access token was available, or the request timed out.
    return scope.stillCurrent() ? { kind: 'offline' } : { kind: 'signed-out' };
  } finally {
    clearTimeout(transferTimer);
    clearTimeout(responseTimer);
  }
}

/** Follows a redirect, such as to a storage server. Only the app server gets the access token. */
async function fetchWithRedirect(
  fetch: NetworkFetch,
  address: string,
  options: { readonly signal: AbortSignal; readonly headers: Readonly<Record<string, string>> },
): Promise<Response> {
  const response = await fetch(address, { ...options, redirect: 'manual' });
  const location = response.headers.get('location');
  if (response.status < 300 || response.status > 399 || location === null) return response;
  discardBody(response);
  const target = new URL(location, address);
  const { authorization: _, ...withoutToken } = options.headers;
  const headers = target.origin === new URL(address).origin ? options.headers : withoutToken;
  return fetch(target.href, { ...options, headers });
}

/** Cancels a response whose body is not needed, which frees its connection. */
export function discardBody({ body }: Response): void {
  void body?.cancel().catch(() => undefined);
}
