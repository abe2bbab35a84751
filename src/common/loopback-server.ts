import { timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import {
  createServer,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type Server,
  type ServerOptions,
  type ServerResponse,
} from 'node:http';
import type { Duplex } from 'node:stream';
import { setImmediate } from 'node:timers/promises';
import { describeError } from './errors.ts';
import type { Log } from './log.ts';
import { isLoopbackAddress } from './loopback.ts';
import { parseJson } from './records.ts';

/** HTTP server for other processes on this computer. It can be started again after a stop. */
export interface LoopbackServer<Info> {
  /** Undefined unless the server is running. */
  readonly info: Info | undefined;
  /** Starts the server unless it is running. Rejects if it cannot listen on its port. */
  start(): Promise<Info>;
  /** Replaces the info, such as the token that clients must know, and closes all connections. */
  renew(info: Info): void;
  /** Stops the server and closes all connections. */
  stop(): Promise<void>;
}

export interface LoopbackServerOptions<Info>
  extends Pick<ServerOptions, 'headersTimeout' | 'requestTimeout'> {
  /** Called at every start. Without it, or if it returns 0, the system picks a free port. */
  port?(): number;
  /** Called when the server listens. Returns the info that clients must know, with a new secret. */
  opened(port: number): Info;
  /** Called when the server no longer accepts requests, just before it closes the connections. */
  closing?(): void;
  /** Handles a request. Without `info`, the server is starting or stopping and must refuse it. */
  handleRequest(
    request: IncomingMessage,
    response: ServerResponse,
    info: Info | undefined,
  ): void | Promise<void>;
  /**
   * Takes over a connection that switches to another protocol, whose first bytes are in `head`. An
   * exception closes the connection. Without this method, `handleRequest` gets such requests.
   */
  upgrade?(
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
    info: Info | undefined,
  ): void | Promise<void>;
  /**
   * Responds after `handleRequest` has thrown. A response that had begun is already cut off, unless
   * it consists only of the blanks from `keepResponseAlive`.
   */
  handleError(error: unknown, response: ServerResponse): void;
  readonly log: Log;
}

/**
 * Idle connections stay open for this long after the timeout that clients are told. This avoids a
 * race in which a client sends a request while the server closes the connection.
 */
const KEEP_ALIVE_BUFFER_MS = 30_000;

export function createLoopbackServer<Info>(
  options: LoopbackServerOptions<Info>,
): LoopbackServer<Info> {
  const {
    port = () => 0,
    opened,
    closing,
    handleRequest,
    upgrade,
    handleError,
    log,
    ...limits
  } = options;
  /** The HTTP server does not track upgraded connections, but it cannot close before they do. */
  const upgraded = new Set<Duplex>();
  let running: { readonly server: Server; readonly info: Info } | undefined;
  let starting: Promise<Info> | undefined;

  async function listen(): Promise<Info> {
    const server = createServer(
      { ...limits, keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS },
      async (request, response) => {
        try {
          await handleRequest(request, response, running?.info);
        } catch (error) {
          if (response.headersSent && !keptAlive.has(response)) response.destroy();
          handleError(error, response);
        }
      },
    );
    if (upgrade) {
      server.on('upgrade', async (request, socket, head) => {
        upgraded.add(socket);
        socket.once('close', () => upgraded.delete(socket));
        // Without a listener, a client that disconnects would crash the app.
        socket.on('error', () => {});
        try {
          await upgrade(request, socket, head, running?.info);
        } catch (error) {
          log(`a connection was not taken over (${describeError(error)})`);
          socket.destroy();
        }
      });
    }
    server.listen(port(), '127.0.0.1');
    await once(server, 'listening');
    // Without a listener, running out of file descriptors would crash the app.
    server.on('error', ({ message }) => log(`socket error while serving (${message})`));
    const address = server.address();
    if (typeof address !== 'object' || !address) throw new Error('The server has no port.');
    const info = opened(address.port);
    running = { server, info };
    return info;
  }

  function closeConnections(server: Server): void {
    server.closeAllConnections();
    for (const socket of upgraded) socket.destroy();
  }

  return Object.freeze<LoopbackServer<Info>>({
    get info() {
      return running?.info;
    },
    async start() {
      if (running) return running.info;
      starting ??= listen().finally(() => {
        starting = undefined;
      });
      return starting;
    },
    renew(info) {
      if (!running) return;
      running = { ...running, info };
      closeConnections(running.server);
    },
    async stop() {
      await starting?.catch(() => {});
      const server = running?.server;
      if (!server) return;
      running = undefined;
      const closed = once(server, 'close');
      server.close();
      closing?.();
      // Lets the responses that `closing` has caused leave before the connections are closed.
      await setImmediate();
      closeConnections(server);
      await closed;
    },
  });
}

/** Compares two texts in constant time, so that the response time does not reveal the secret. */
export function matchesSecret(presented: string, secret: string): boolean {
  const given = Buffer.from(presented);
  const expected = Buffer.from(secret);
  return given.length === expected.length && timingSafeEqual(given, expected);
}

/** Returns the token from an Authorization header of type "Bearer". Empty if there is none. */
function bearerToken(header: string | undefined): string {
  return /^Bearer[ \t]+(\S+)$/i.exec(header?.trim() ?? '')?.[1] ?? '';
}

export interface BodyLimits {
  readonly maxBytes: number;
  /** Timeout for receiving the whole body. */
  readonly timeoutMs?: number | undefined;
}

/** Why a body could not be read: too large, timed out, or disconnected. */
export type BodyFailure = 'too-large' | 'late' | 'broken';

/** Reads a request's body. Returns it in chunks, because joining them would double the memory. */
export function readBody(
  request: IncomingMessage,
  { maxBytes, timeoutMs }: BodyLimits,
): Promise<readonly Buffer[] | BodyFailure> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let size = 0;
    const timer = timeoutMs && setTimeout(() => settle('late'), timeoutMs);
    const settle = (outcome: readonly Buffer[] | BodyFailure) => {
      clearTimeout(timer);
      request.off('data', take);
      resolve(outcome);
    };
    const take = (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxBytes) settle('too-large');
      else chunks.push(chunk);
    };
    request.on('data', take);
    request.once('end', () => settle(chunks));
    request.once('close', () => settle('broken'));
  });
}

/** Why a client is refused: it is on another computer, or does not know the server's secret. */
export type CallerRefusal = 'not-local' | 'unauthorized';

/**
 * Returns undefined if the client may send requests. Without a secret, which means that the server
 * is starting or stopping, every client is refused. Clients present the secret as a bearer token,
 * unless the server passes another part of the request in `presented`.
 */
export function refusalOfCaller(
  { socket, headers }: IncomingMessage,
  secret: string | undefined,
  presented = bearerToken(headers.authorization),
): CallerRefusal | undefined {
  if (!isLoopbackAddress(socket.remoteAddress)) return 'not-local';
  return secret !== undefined && matchesSecret(presented, secret) ? undefined : 'unauthorized';
}

/** Why a request does not reach a route. */
export type RequestRefusal = 'unknown-path' | 'not-post' | BodyFailure | 'not-json';

/** Finds the route by the request's path, and parses the JSON in its body. */
export async function readJsonRequest<Route>(
  request: IncomingMessage,
  routes: ReadonlyMap<string, Route>,
  limitsOf: (route: Route) => BodyLimits,
): Promise<{ readonly route: Route; readonly body: unknown } | RequestRefusal> {
  const route = routes.get(request.url?.split('?', 1)[0] ?? '');
  if (route === undefined) return 'unknown-path';
  if (request.method !== 'POST') return 'not-post';
  const chunks = await readBody(request, limitsOf(route));
  if (typeof chunks === 'string') return chunks;
  const body = parseJson(Buffer.concat(chunks).toString());
  return body ? { route, body: body.value } : 'not-json';
}

/** How long a client may continue to send after a response that did not wait for its whole body. */
const LINGER_MS = 1000;

/**
 * Sends a complete response, unless the client already has one or has disconnected. If the
 * request's body has not fully arrived, the connection is closed, but only after a delay: a client
 * that is disconnected while it sends would never read the response.
 */
export function sendResponse(
  response: ServerResponse,
  status: number,
  headers: OutgoingHttpHeaders,
  body = '',
): void {
  // Its status was sent with the first blank. Only the body can still report a failure.
  if (keptAlive.has(response) && !response.writableEnded) return void response.end(body);
  if (response.headersSent || response.destroyed) return;
  const { req: request } = response;
  const all = { ...headers, 'content-length': Buffer.byteLength(body) };
  if (request.complete) {
    response.writeHead(status, all).end(body);
    return;
  }
  response.writeHead(status, { ...all, connection: 'close' }).write(body);
  const end = () => {
    clearTimeout(timer);
    response.end();
  };
  const timer = setTimeout(end, LINGER_MS);
  request.once('close', end).resume();
}

const KEEP_ALIVE_INTERVAL_MS = 30_000;
/** Responses whose headers were sent together with a blank. */
const keptAlive = new WeakSet<ServerResponse>();

/**
 * Sends a blank, which is allowed before JSON, every 30 seconds until `sendResponse` completes the
 * response. The agent may wait an hour for the user, but many clients, such as Node's `fetch`, drop a
 * response after five minutes without data. From the first blank on, the status is 200, so the body
 * must tell a failure from a success.
 */
export function keepResponseAlive(response: ServerResponse): void {
  const timer = setInterval(() => {
    if (response.destroyed || response.writableEnded) return clearInterval(timer);
    if (!response.headersSent) {
      const type = 'application/json; charset=utf-8';
      response.writeHead(200, { 'content-type': type, 'cache-control': 'no-store' });
      keptAlive.add(response);
    }
    if (keptAlive.has(response)) response.write(' ');
  }, KEEP_ALIVE_INTERVAL_MS);
  response.once('close', () => clearInterval(timer));
}

export function sendJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  type = 'application/json',
): void {
  const headers = { 'content-type': type, 'cache-control': 'no-store' };
  sendResponse(response, status, headers, JSON.stringify(value));
}

/** Returns a signal that aborts if the client disconnects before it has the whole response. */
export function clientDisconnectSignal(response: ServerResponse, reason?: string): AbortSignal {
  const controller = new AbortController();
  response.once('close', () => {
    // After an error, it was the server that closed the connection.
    if (!response.writableFinished && !response.errored) {
      controller.abort(reason === undefined ? undefined : new Error(reason));
    }
  });
  return controller.signal;
}
