import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { addAbortSignal } from 'node:stream';
import {
  type ConnectionPools,
  closeStaleConnections,
  createConnectionPools,
  endAfterNetworkChange,
  NetworkChangeError,
} from './connection-pools.ts';

export interface HttpRequest {
  readonly method: string;
  readonly headers: OutgoingHttpHeaders;
  readonly body?: readonly Buffer[] | undefined;
  /** Aborts the request, or the response while it is being read. */
  readonly signal: AbortSignal;
  /** Default: pools that close connections after five idle seconds. */
  readonly connections?: ConnectionPools | undefined;
  /**
   * True to send the request once more, on a new connection, if a reused one fails before the
   * response or the network has changed. The server may have received it already, so a request that
   * books or orders something must not do this.
   */
  readonly mayRepeat?: boolean;
}

const IDLE_MS = 5_000;
/** Used instead of Node's global pool, which follows the user's proxy variables, even to this machine. */
const DEFAULT_CONNECTIONS = createConnectionPools({ idleMs: IDLE_MS });

/**
 * Resolves when the response headers have arrived. `fetch` cannot be used because of its fixed
 * timeouts: ten seconds to connect, and five minutes without data.
 */
export type SendHttpRequest = (url: string, request: HttpRequest) => Promise<IncomingMessage>;

const unsentRequests = new WeakSet<object>();

/** Returns true for an error that ended a request before there was a connection to the server. */
export function wasNeverSent(error: unknown): boolean {
  return typeof error === 'object' && error !== null && unsentRequests.has(error);
}

/** Sends a request without a proxy, and does not follow redirects. */
export const sendHttpRequest: SendHttpRequest = (url, request) => {
  const { method, headers, body = [], signal, connections = DEFAULT_CONNECTIONS } = request;
  const address = new URL(url);
  const isEncrypted = address.protocol === 'https:';
  const protocol = isEncrypted ? 'https:' : 'http:';
  const client = isEncrypted ? https : http;

  function send(pool: http.Agent, mayRepeat: boolean): Promise<IncomingMessage> {
    return new Promise((resolve, reject) => {
      const outgoing = client.request(address, { method, headers, signal, agent: pool });
      endAfterNetworkChange(outgoing);
      let isConnected = false;
      let isAnswered = false;
      outgoing.on('socket', (socket) => {
        isConnected = outgoing.reusedSocket;
        if (isConnected) return;
        // "secureConnect" is emitted only after the server's certificate was accepted.
        socket.once(isEncrypted ? 'secureConnect' : 'connect', () => {
          isConnected = true;
        });
      });
      outgoing.on('response', (response) => {
        isAnswered = true;
        resolve(addAbortSignal(signal, response));
      });
      // A later connection error arrives here too, but then the response itself reports it.
      outgoing.on('error', (error) => {
        if (!isConnected) unsentRequests.add(error);
        const isCutOff = outgoing.reusedSocket || error instanceof NetworkChangeError;
        if (mayRepeat && isCutOff && !isAnswered && !signal.aborted) {
          resolve(send(createConnectionPools({ idleMs: IDLE_MS })[protocol], false));
        } else reject(error);
      });
      // If the server switches protocols, there is neither a response nor an error.
      outgoing.on('close', () => reject(new Error('closed without an answer')));
      for (const chunk of body) outgoing.write(chunk);
      outgoing.end();
    });
  }

  const pool = connections[protocol];
  closeStaleConnections(pool);
  return send(pool, request.mayRepeat ?? false);
};
