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

/** Returns a short reason for a request that could not be sent. */
export function describeUpstreamFailure(error: unknown): string {
  if (error instanceof Error && error.name === 'AbortError') return 'timed out';
  return errorCode(error) ?? describeError(error);
}
