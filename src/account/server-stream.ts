import { discardBody } from '../common/discard-body.ts';
import { requireFromServer } from './foreign-response.ts';
import { withServerRedirects } from './server-redirects.ts';
import {
  type ApiPath,
  type AppServerAccess,
  authorizedScope,
  type ResponseConditions,
  sendAuthorized,
} from './server-requests.ts';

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
  /** There was no connection, or something in between has responded. */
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
 * response headers have arrived. Never rejects, and has no timeout of its own. A sign-out does not
 * end the response: abort `signal` for that, or check `stillCurrent` after reading.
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
  const send = mayLeaveOrigin ? withServerRedirects(request, appOrigin) : request;
  try {
    const result = await sendAuthorized<Response>({
      session,
      stillCurrent,
      send(accessToken) {
        const authorization = `Bearer ${accessToken}`;
        return send(url, { signal, headers: { ...headers, authorization } });
      },
      unauthorized: ({ status }) => status === 401,
      release: discardBody,
    });
    if (result.kind === 'signed-out') return result;
    const response = await requireFromServer(result.response);
    return { kind: 'answered', response, stillCurrent };
  } catch (cause) {
    // There was no response of the server, no access token was available, or the signal was aborted.
    return stillCurrent() ? { kind: 'unreachable', cause } : { kind: 'signed-out' };
  }
}
