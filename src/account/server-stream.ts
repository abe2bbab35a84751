import { discardBody } from '../common/discard-body.ts';
import { isAllowedServerAddress } from '../common/page-address.ts';
import type { FetchOptions, NetworkFetch } from '../platform/platform.ts';
import {
  type ApiPath,
  type AppServerAccess,
  authorizedScope,
  type ResponseConditions,
  sendAuthorized,
} from './server-requests.ts';

const MAX_REDIRECTS = 5;

export interface AppServerStreamRequest extends ApiPath, ResponseConditions {
  readonly headers: Readonly<Record<string, string>>;
  /** Aborts the request, or the response while it is being read. */
  readonly signal: AbortSignal;
  /**
   * True if the app server may redirect the request to another origin, such as to a storage server.
   * Only the app server gets the access token.
   */
  readonly mayLeaveOrigin?: boolean;
}

export type AppServerStream =
  /** The user has signed out or changed, or the caller no longer wants the response. */
  | { readonly kind: 'signed-out' }
  | { readonly kind: 'unreachable'; readonly cause: unknown }
  | {
      readonly kind: 'answered';
      /** Read its body to the end, or free its connection with `discardBody`. */
      readonly response: Response;
      /** Call after reading. If it returns false, the content must not be used. */
      readonly stillCurrent: () => boolean;
    };

/**
 * Requests a response of any length from the app server as the signed-in user. Resolves when the
 * response headers have arrived. Never rejects, and has no timeout of its own.
 */
export async function openAppServerStream(
  { appOrigin, session, request }: AppServerAccess,
  options: AppServerStreamRequest,
): Promise<AppServerStream> {
  const scope = authorizedScope(session, appOrigin, options);
  if (!scope) return { kind: 'signed-out' };
  const { stillCurrent } = scope;
  const url = scope.urlOf(options);
  if (url === undefined) {
    return { kind: 'answered', response: new Response(null, { status: 404 }), stillCurrent };
  }
  const { headers, signal, mayLeaveOrigin } = options;
  const send = mayLeaveOrigin ? withRedirects(request) : request;
  try {
    const result = await sendAuthorized<Response>({
      session,
      stillCurrent,
      send: (accessToken) =>
        send(url, { signal, headers: { ...headers, authorization: `Bearer ${accessToken}` } }),
      unauthorized: ({ status }) => status === 401,
      release: discardBody,
    });
    if (result.kind === 'signed-out') return result;
    return { kind: 'answered', response: result.response, stillCurrent };
  } catch (cause) {
    // The connection failed, no access token was available, or the signal was aborted.
    return stillCurrent() ? { kind: 'unreachable', cause } : { kind: 'signed-out' };
  }
}

/**
 * Returns a function that follows redirects to other origins. The first of them ends the use of the
 * access token, even if a later redirect leads back.
 */
function withRedirects(request: NetworkFetch): NetworkFetch {
  async function follow(address: string, options: FetchOptions, left: number): Promise<Response> {
    const response = await request(address, { ...options, redirect: 'manual' });
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || location === null) return response;
    discardBody(response);
    const target = new URL(location, address);
    if (left === 0) throw new Error('The app server redirects without end.');
    if (!isAllowedServerAddress(target, address)) {
      throw new Error('The app server redirects to this computer.');
    }
    const { authorization: _, ...withoutToken } = options.headers ?? {};
    const isSameOrigin = target.origin === new URL(address).origin;
    const next = isSameOrigin ? options : { ...options, headers: withoutToken };
    return follow(target.href, next, left - 1);
  }
  return (address, options = {}) => follow(address, options, MAX_REDIRECTS);
}
