import type { IncomingMessage } from 'node:http';
import { describeError, errorCode } from '../../common/errors.ts';
import { type HttpRequest, sendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { sendAuthorized } from '../server-requests.ts';
import type { SessionManager } from '../session.ts';

/** Access to the gateway as the signed-in user. */
export interface GatewayAccess
  extends Pick<SessionManager, 'getAccessToken' | 'refreshAccessToken'> {
  readonly gatewayBaseUrl: string;
  readonly log: Log;
}

/**
 * Sends a request for the signed-in user. If the gateway refuses the access token, tries once more
 * with a new one: after a sign-in with a wrong clock, a token seems valid for hours too long.
 * Returns undefined if the session has ended.
 */
export async function requestFromGateway(
  accessToken: string,
  { refreshAccessToken }: Pick<GatewayAccess, 'refreshAccessToken'>,
  url: string,
  request: HttpRequest,
): Promise<IncomingMessage | undefined> {
  const result = await sendAuthorized({
    session: { getAccessToken: async () => accessToken, refreshAccessToken },
    // Not needed here: the request has a signal, which aborts when the response is no longer
    // wanted.
    stillCurrent: () => true,
    send: (token) => {
      const headers = { ...request.headers, authorization: `Bearer ${token}` };
      return sendHttpRequest(url, { ...request, headers });
    },
    unauthorized: ({ statusCode }) => statusCode === 401,
    release: (response) => response.destroy(),
  });
  return result.kind === 'answered' ? result.response : undefined;
}

/**
 * Returns the response, but throws for a redirect or a web page in place of a result or refusal: the
 * networks of hotels and trains ask for a sign-in like this, and the web filters of companies block
 * addresses.
 */
export function requireFromGateway(response: IncomingMessage): IncomingMessage {
  const { statusCode = 0, headers } = response;
  const isRedirect = statusCode >= 300 && statusCode <= 399;
  const isWebPage = /^text\/html\b/i.test(headers['content-type'] ?? '');
  const mayBePage = statusCode < 300 || statusCode === 401 || statusCode === 403;
  if (!isRedirect && !(isWebPage && mayBePage)) return response;
  response.destroy();
  throw new Error(`HTTP ${statusCode} from another server`);
}

/** Returns a short reason for a request that could not be sent. */
export function describeUpstreamFailure(error: unknown): string {
  if (error instanceof Error && error.name === 'AbortError') return 'timed out';
  return errorCode(error) ?? describeError(error);
}
