import http, { type ClientRequest } from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import { networkInterfaces } from 'node:os';
import { isDeepStrictEqual } from 'node:util';

/** Pools of reusable connections, by URL protocol. */
export type ConnectionPools = Readonly<Record<'http:' | 'https:', http.Agent>>;

export interface ConnectionPoolOptions {
  /** Time after which an idle connection is closed. */
  readonly idleMs: number;
  /** Address of an HTTP proxy, such as "http://host:port". */
  readonly proxy?: string | undefined;
}

/**
 * Time without data after which the system checks whether the server is still there. It closes the
 * connection after ten seconds without a reply. With Node's default of one second, a short Wi-Fi
 * outage would therefore abort a response.
 */
const KEEP_ALIVE_PROBE_DELAY_MS = 60_000;

interface IdleConnection {
  /** Time until which it may be used, in milliseconds since 1970. */
  readonly usableUntil: number;
  /** Addresses of this computer when the connection became idle. */
  readonly addresses: ReadonlySet<string>;
}

const idleConnections = new WeakMap<Socket, IdleConnection>();

export function createConnectionPools(options: ConnectionPoolOptions): ConnectionPools {
  const { idleMs, proxy } = options;
  const proxyEnv = { HTTP_PROXY: proxy, HTTPS_PROXY: proxy };
  const agentOptions = {
    keepAlive: true,
    keepAliveMsecs: KEEP_ALIVE_PROBE_DELAY_MS,
    timeout: idleMs,
    ...(proxy !== undefined && { proxyEnv }),
  };
  const pools = {
    'http:': new http.Agent(agentOptions),
    'https:': new https.Agent(agentOptions),
  };
  for (const pool of Object.values(pools)) {
    pool.on('free', (socket: Socket) => {
      idleConnections.set(socket, {
        usableUntil: Date.now() + idleMs,
        addresses: ownAddresses(),
      });
    });
  }
  return pools;
}

/**
 * Closes idle connections on which a request might get no response for minutes: this computer's
 * addresses have changed, as after a change of network or VPN, or they are older than the pool
 * allows. Timers stand still while the computer sleeps, so the pool itself may not have closed those
 * yet.
 */
export function closeStaleConnections(pool: http.Agent): void {
  const idle = Object.values(pool.freeSockets).flatMap((sockets) => sockets ?? []);
  if (idle.length === 0) return;
  const own = ownAddresses();
  for (const socket of idle) {
    const { usableUntil = 0, addresses } = idleConnections.get(socket) ?? {};
    if (Date.now() <= usableUntil && isDeepStrictEqual(addresses, own)) continue;
    // The pool removes a closed connection only later, and might choose it for the next request.
    socket.emit('agentRemove');
    socket.destroy();
  }
}

/** Ends a request whose connection was cut off by a change of network. */
export class NetworkChangeError extends Error {
  override readonly name = 'NetworkChangeError';
}

const ADDRESS_CHECK_MS = 5_000;
/**
 * Number of failed checks after which a request ends. An interface without a connection is not
 * listed, but after a short Wi-Fi outage it has the same address again, and responses continue.
 */
const MAX_MISSING_CHECKS = 6;

/** Ends a running request with a `NetworkChangeError` if its local address is gone for 30 seconds. */
export function endAfterNetworkChange(request: ClientRequest): void {
  let missing = 0;
  const timer = setInterval(() => {
    const isMissing = request.socket && !hasLocalAddress(request.socket, ownAddresses());
    missing = isMissing ? missing + 1 : 0;
    if (missing < MAX_MISSING_CHECKS) return;
    request.socket?.destroy(new NetworkChangeError('The network has changed.'));
  }, ADDRESS_CHECK_MS).unref();
  request.once('close', () => clearInterval(timer));
}

function ownAddresses(): ReadonlySet<string> {
  const interfaces = Object.values(networkInterfaces()).flatMap((list) => list ?? []);
  return new Set(interfaces.map(({ address }) => address));
}

/** Returns false if this computer no longer has the address from which it has connected. */
function hasLocalAddress({ localAddress }: Socket, own: ReadonlySet<string>): boolean {
  // Link-local addresses end with the name of the network interface.
  const [address] = localAddress?.split('%') ?? [];
  return address === undefined || own.has(address);
}
