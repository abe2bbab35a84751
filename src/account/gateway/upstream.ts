import type { IncomingMessage } from 'node:http';
import { describeError, errorCode } from '../../common/errors.ts';
import { type HttpRequest, sendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { sendAuthorized } from '../server-requests.ts';
import type { SessionManager } from '../session.ts';

/** What it takes to ask the gateway in somebody's name. */
export interface GatewayAccess
  extends Pick<SessionManager, 'getAccessToken' | 'refreshAccessToken'> {
  readonly gatewayBaseUrl: string;
  readonly log: Log;
}

/**
 * Asks in a person's name. A token that the gateway refuses is renewed once: after a sign-in by a
 * wrong clock it seems valid for hours too long. Nothing when the session has ended over it.
 */
export async function requestFromGateway(
  accessToken: string,
  { refreshAccessToken }: Pick<GatewayAccess, 'refreshAccessToken'>,
  url: string,
  request: HttpRequest,
): Promise<IncomingMessage | undefined> {
  const result = await sendAuthorized({
    session: { getAccessToken: async () => accessToken, refreshAccessToken },
    // An answer that is no longer wanted ends by the request's signal.
    stillCurrent: () => true,
    send: (token) => {
      const headers = { ...request.headers, authorization: `Bearer ${token}` };
      return sendHttpRequest(url, { ...request, headers });
    },
    unauthorized: ({ statusCode }) => statusCode === 401,
    release: (answer) => answer.destroy(),
  });
  return result.kind === 'answered' ? result.answer : undefined;
}

/** A few words that say why the gateway could not be asked. */
export function describeUpstreamFailure(error: unknown): string {
  if (error instanceof Error && error.name === 'AbortError') return 'timed out';
  return errorCode(error) ?? describeError(error);
}
