import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { describeError, errorCode } from '../../common/errors.ts';
import { type HttpRequest, sendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { isForeignResponse } from '../foreign-response.ts';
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

/** Returns the response. Rejects if something in between has responded, or redirects the request. */
export async function requireFromGateway(response: IncomingMessage): Promise<IncomingMessage> {
  const { statusCode = 0, headers } = response;
  const isRedirect = statusCode >= 300 && statusCode <= 399;
  const readStart = () => peek(response);
  if (!isRedirect && !(await isForeignResponse(statusCode, headers['content-type'], readStart))) {
    return response;
  }
  response.destroy();
  throw new Error(`HTTP ${statusCode} from another server`);
}

/** Returns the first characters of a response, which stay in it. */
async function peek(response: IncomingMessage): Promise<string> {
  // A complete response emits no further event.
  if (!response.complete) await once(response, 'readable');
  if (response.readableLength === 0) return '';
  const start: Buffer = response.read();
  response.unshift(start);
  return start.toString();
}

/** Returns a short reason for a request that could not be sent. */
export function describeUpstreamFailure(error: unknown): string {
  if (error instanceof Error && error.name === 'AbortError') return 'timed out';
  return errorCode(error) ?? describeError(error);
}
