import {
  type AppServerAccess,
  authorizedScope,
  encodePath,
  sendAuthorized,
} from '../../account/index.ts';
import type { NetworkFetch } from '../../platform/index.ts';
import { failureOfStatus } from '../parse-responses.ts';
import type { CloudSpaceResult } from '../records.ts';

/** For a file of any size, in either direction. */
export const DEFAULT_TRANSFER_TIMEOUT_MS = 10 * 60_000;
const DEFAULT_REQUEST_TIMEOUT_MS = 20_000;

export interface AttachmentRequest {
  readonly access: Pick<AppServerAccess, 'appOrigin' | 'session'> & {
    readonly fetch: NetworkFetch;
  };
  readonly id: string;
  /** To keep it, not to show it. */
  readonly download: boolean;
  /** Whether the caller still wants it. */
  readonly alive: () => boolean;
  /** The app's end. */
  readonly signal: AbortSignal;
}

/**
 * Asks for an attachment and has its answer read, within a limit for all of it. `read` is told whether
 * what it has is still this person's to have.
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

  const over = new AbortController();
  const timeUp = () => over.abort(new DOMException('It took too long.', 'TimeoutError'));
  const transferTimer = setTimeout(timeUp, DEFAULT_TRANSFER_TIMEOUT_MS);
  const responseTimer = setTimeout(timeUp, DEFAULT_REQUEST_TIMEOUT_MS);
  try {
    const result = await sendAuthorized<Response>({
      session,
      stillCurrent: scope.stillCurrent,
      send: (token) =>
        fetchContent(fetch, scope.url(path), {
          signal: AbortSignal.any([over.signal, signal]),
          headers: { authorization: `Bearer ${token}`, accept: download ? '*/*' : 'image/*' },
        }),
      unauthorized: ({ status }) => status === 401,
      release: discardBody,
    });
    clearTimeout(responseTimer);
    if (result.kind === 'signed-out') return result;
    const { answer } = result;
    if (answer.ok) return await read(answer, scope.stillCurrent);
    discardBody(answer);
    return { kind: failureOfStatus(answer.status) };
  } catch {
    // No connection, no token, or no time left.
    return scope.stillCurrent() ? { kind: 'offline' } : { kind: 'signed-out' };
  } finally {
    clearTimeout(transferTimer);
    clearTimeout(responseTimer);
  }
}

/** The server may send us on to where the content lies. Only the server itself gets the token. */
async function fetchContent(
  fetch: NetworkFetch,
  address: string,
  options: { readonly signal: AbortSignal; readonly headers: Readonly<Record<string, string>> },
): Promise<Response> {
  const answer = await fetch(address, { ...options, redirect: 'manual' });
  const location = answer.headers.get('location');
  if (answer.status < 300 || answer.status > 399 || location === null) return answer;
  discardBody(answer);
  const place = new URL(location, address);
  const { authorization: _, ...open } = options.headers;
  const headers = place.origin === new URL(address).origin ? options.headers : open;
  return fetch(place.href, { ...options, headers });
}

/** Nobody reads the rest. */
export function discardBody({ body }: Response): void {
  void body?.cancel().catch(() => undefined);
}
