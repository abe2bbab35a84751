import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { addAbortSignal } from 'node:stream';

export interface HttpRequest {
  readonly method: string;
  readonly headers: OutgoingHttpHeaders;
  readonly body?: readonly Buffer[] | undefined;
  /** Ends the request, and its answer too while that is being read. */
  readonly signal: AbortSignal;
  /** Absent: the process's own connections, which are kept for five idle seconds. */
  readonly connections?: ConnectionPools | undefined;
}

/** Connections that are used again, by the protocol of the address. */
export type ConnectionPools = Readonly<Record<'http:' | 'https:', http.Agent>>;

export function createConnectionPools(options: { readonly idleMs: number }): ConnectionPools {
  const kept = { keepAlive: true, timeout: options.idleMs };
  return { 'http:': new http.Agent(kept), 'https:': new https.Agent(kept) };
}

/**
 * Settles when the head of the answer is there. This is not `fetch`, because that gives up by itself:
 * on a connection after ten seconds, on a server that says nothing after five minutes.
 */
export type SendHttpRequest = (url: string, request: HttpRequest) => Promise<IncomingMessage>;

/**
 * A silent connection is asked after this time whether the other end is still there. Ten seconds
 * without an answer end it, so with the process's own time, a second, every gap in a wireless network
 * would cost a person the answer that is under way.
 */
const SILENCE_MS = 60_000;

/** Uses no proxy, and follows no redirect. */
export const sendHttpRequest: SendHttpRequest = (url, request) => {
  const { method, headers, body = [], signal, connections } = request;
  return new Promise((resolve, reject) => {
    const address = new URL(url);
    const protocol = address.protocol === 'https:' ? 'https:' : 'http:';
    const client = protocol === 'https:' ? https : http;
    const agent = connections?.[protocol];
    const outgoing = client.request(address, { method, headers, signal, agent });
    outgoing.on('socket', (socket) => socket.setKeepAlive(true, SILENCE_MS));
    outgoing.on('response', (answer) => resolve(addAbortSignal(signal, answer)));
    // A connection that breaks later breaks the answer, and is told here as well.
    outgoing.on('error', reject);
    // A server that changes the protocol has not answered, and no error tells of it.
    outgoing.on('close', () => reject(new Error('closed without an answer')));
    for (const chunk of body) outgoing.write(chunk);
    outgoing.end();
  });
};
