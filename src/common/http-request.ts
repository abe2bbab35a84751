import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { addAbortSignal } from 'node:stream';

export interface HttpRequest {
  readonly method: string;
  readonly headers: OutgoingHttpHeaders;
  readonly body?: readonly Buffer[] | undefined;
  /** Ends the request, and its answer too while that is being read. */
  readonly signal: AbortSignal;
}

/**
 * Settles when the head of the answer is there. This is not `fetch`, because that gives up by itself:
 * on a connection after ten seconds, on a server that says nothing after five minutes.
 */
export type SendHttpRequest = (url: string, request: HttpRequest) => Promise<IncomingMessage>;

/** Uses no proxy, and follows no redirect. */
export const sendHttpRequest: SendHttpRequest = (url, request) => {
  const { method, headers, body = [], signal } = request;
  return new Promise((resolve, reject) => {
    const address = new URL(url);
    const client = address.protocol === 'https:' ? https : http;
    const outgoing = client.request(address, { method, headers, signal });
    outgoing.on('response', (answer) => resolve(addAbortSignal(signal, answer)));
    // A connection that breaks later breaks the answer, and is told here as well.
    outgoing.on('error', reject);
    // A server that changes the protocol has not answered, and no error tells of it.
    outgoing.on('close', () => reject(new Error('closed without an answer')));
    for (const chunk of body) outgoing.write(chunk);
    outgoing.end();
  });
};
