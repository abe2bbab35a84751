import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { addAbortSignal } from 'node:stream';
import { describeError, errorCode } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { sendAuthorized } from '../server-requests.ts';
import type { SessionManager } from '../session.ts';

/** What it takes to ask the gateway in somebody's name. */
export interface GatewayAccess
  extends Pick<SessionManager, 'getAccessToken' | 'refreshAccessToken'> {
  readonly gatewayBaseUrl: string;
  readonly log: Log;
}

export interface GatewayRequest {
  readonly method: string;
  readonly headers: OutgoingHttpHeaders;
  readonly body?: readonly Buffer[];
  /** Ends the request, and its answer too while that is being read. */
  readonly signal: AbortSignal;
}

/**
 * Settles when the head of the answer is there. This is not `fetch`, because that gives up on a
 * server that says nothing for five minutes, and a model may think for longer.
 */
function askGateway(url: string, request: GatewayRequest): Promise<IncomingMessage> {
  const { method, headers, body = [], signal } = request;
  const address = new URL(url);
  const client = address.protocol === 'https:' ? https : http;
  return new Promise((resolve, reject) => {
    const outgoing = client.request(address, { method, headers, signal });
    outgoing.on('response', (answer) => resolve(addAbortSignal(signal, answer)));
    // A connection that breaks later breaks the answer, and is told here as well.
    outgoing.on('error', reject);
    // A server that changes the protocol has not answered, and no error tells of it.
    outgoing.on('close', () => reject(new Error('closed without an answer')));
    for (const chunk of body) outgoing.write(chunk);
    outgoing.end();
  });
}

/**
 * Asks in a person's name. A token that the gateway refuses is renewed once: after a sign-in by a
 * wrong clock it seems valid for hours too long. Nothing when the session has ended over it.
 */
export async function askGatewayAs(
  accessToken: string,
  { refreshAccessToken }: Pick<GatewayAccess, 'refreshAccessToken'>,
  url: string,
  request: GatewayRequest,
): Promise<IncomingMessage | undefined> {
  const result = await sendAuthorized({
    session: { getAccessToken: async () => accessToken, refreshAccessToken },
    // An answer that is no longer wanted ends by the request's signal.
    stillCurrent: () => true,
    send: (token) => {
      const headers = { ...request.headers, authorization: `Bearer ${token}` };
      return askGateway(url, { ...request, headers });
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
