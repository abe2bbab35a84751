import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import { networkInterfaces } from 'node:os';
import { addAbortSignal } from 'node:stream';

export interface HttpRequest {
  readonly method: string;
  readonly headers: OutgoingHttpHeaders;
  readonly body?: readonly Buffer[] | undefined;
  /** Aborts the request, or the response while it is being read. */
  readonly signal: AbortSignal;
  /** Default: pools that close connections after five idle seconds. */
  readonly connections?: ConnectionPools | undefined;
  /**
   * True to send the request again if a reused connection fails before the response. The server may
   * then have received it already, so a request that books or orders something must not do this.
   */
  readonly mayRepeat?: boolean;
}

/** Pools of reusable connections, by URL protocol. */
export type ConnectionPools = Readonly<Record<'http:' | 'https:', http.Agent>>;

export function createConnectionPools(options: { readonly idleMs: number }): ConnectionPools {
  const agentOptions = { keepAlive: true, timeout: options.idleMs };
  return { 'http:': new http.Agent(agentOptions), 'https:': new https.Agent(agentOptions) };
}

/** Used instead of Node's global pool, which follows the user's proxy variables, even to this machine. */
const DEFAULT_CONNECTIONS = createConnectionPools({ idleMs: 5_000 });

/**
 * Resolves when the response headers have arrived. `fetch` cannot be used because of its fixed
 * timeouts: ten seconds to connect, and five minutes without data.
 */
export type SendHttpRequest = (url: string, request: HttpRequest) => Promise<IncomingMessage>;

/**
 * Idle time before the system checks whether the other end is still there. It closes the connection
 * after ten seconds without a reply. With Node's default of one second, a short Wi-Fi outage would
 * therefore abort a response.
 */
const KEEP_ALIVE_PROBE_DELAY_MS = 60_000;

/** Interval at which running requests are checked for a change of network. */
const NETWORK_CHECK_MS = 5_000;

const unsentRequests = new WeakSet<object>();

/** Returns true for an error that ended a request before there was a connection to the server. */
export function wasNeverSent(error: unknown): boolean {
  return typeof error === 'object' && error !== null && unsentRequests.has(error);
}

/** Sends a request without a proxy, and does not follow redirects. */
export const sendHttpRequest: SendHttpRequest = (url, request) => {
  const { method, headers, body = [], signal, connections = DEFAULT_CONNECTIONS } = request;
  return new Promise((resolve, reject) => {
    const address = new URL(url);
    const protocol = address.protocol === 'https:' ? 'https:' : 'http:';
    const client = protocol === 'https:' ? https : http;
    const pool = connections[protocol];
    for (const sockets of Object.values(pool.freeSockets)) sockets?.forEach(closeIfCutOff);
    send(pool);

    function send(agent: http.Agent | false): void {
      const outgoing = client.request(address, { method, headers, signal, agent });
      let isConnected = false;
      let isAnswered = false;
      let isRepeated = false;
      outgoing.on('socket', (socket) => {
        socket.setKeepAlive(true, KEEP_ALIVE_PROBE_DELAY_MS);
        if (outgoing.reusedSocket) isConnected = true;
        else {
          // "secureConnect" is emitted only after the server's certificate was accepted.
          socket.once(protocol === 'https:' ? 'secureConnect' : 'connect', () => {
            isConnected = true;
          });
        }
        const timer = setInterval(closeIfCutOff, NETWORK_CHECK_MS, socket).unref();
        outgoing.on('close', () => clearInterval(timer));
      });
      outgoing.on('response', (response) => {
        isAnswered = true;
        resolve(addAbortSignal(signal, response));
      });
      // A later connection error arrives here too, but then the response itself reports it.
      outgoing.on('error', (error) => {
        if (!isConnected) unsentRequests.add(error);
        isRepeated =
          request.mayRepeat === true && outgoing.reusedSocket && !isAnswered && !signal.aborted;
        if (isRepeated) send(false);
        else reject(error);
      });
      // If the server switches protocols, there is neither a response nor an error.
      outgoing.on('close', () => {
        if (!isRepeated) reject(new Error('closed without an answer'));
      });
      for (const chunk of body) outgoing.write(chunk);
      outgoing.end();
    }
  });
};

/**
 * Closes a connection whose local address this computer no longer has, because no response can
 * arrive there.
 */
function closeIfCutOff(socket: Socket): void {
  // Link-local addresses end with the name of the network interface.
  const address = socket.localAddress?.split('%')[0];
  if (address === undefined) return;
  const own = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  if (own.some((entry) => entry.address === address)) return;
  socket.destroy(new Error('The network has changed.'));
}
