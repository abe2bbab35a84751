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

/** A web server for programs on this machine. It can be stopped and started again. */
export interface LoopbackServer<Info> {
  /** Absent unless it runs. */
  readonly info: Info | undefined;
  /** Answers what is there when it runs already. Rejects when it cannot listen. */
  start(): Promise<Info>;
  /** From now on its callers have to know this. Cuts off every request that is under way. */
  renew(info: Info): void;
  /** Cuts them off too. */
  stop(): Promise<void>;
}

export interface LoopbackServerOptions<Info>
  extends Pick<ServerOptions, 'headersTimeout' | 'requestTimeout'> {
  /** Asked at every start. Absent, or 0: one that the system picks. */
  port?(): number;
  /** It listens: answers what its callers have to know, with a new secret. */
  opened(port: number): Info;
  /** Nobody gets an answer any more; the connections are cut next. */
  closing?(): void;
  /** Without `info` it is about to start or to stop, and nobody may be served. */
  answer(
    request: IncomingMessage,
    response: ServerResponse,
    info: Info | undefined,
  ): void | Promise<void>;
  /**
   * Takes a connection over that asks for another protocol, with the first bytes of that. What it throws
   * ends the connection. Without it such a request is one like all others.
   */
  upgrade?(
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
    info: Info | undefined,
  ): void | Promise<void>;
  /** Answers what `answer` threw. A caller who has half an answer already is cut off before. */
  failed(error: unknown, response: ServerResponse): void;
  readonly log: Log;
}

/**
 * Idle connections stay open for this long after the time that their callers are told. A busy caller
 * would else send its next request into one that has just closed, and lose it.
 */
const KEEP_ALIVE_BUFFER_MS = 30_000;

export function createLoopbackServer<Info>(
  options: LoopbackServerOptions<Info>,
): LoopbackServer<Info> {
  const { port = () => 0, opened, closing, answer, upgrade, failed, log, ...limits } = options;
  /** The server knows nothing of them any more, but does not end before them. */
  const upgraded = new Set<Duplex>();
  let running: { readonly server: Server; readonly info: Info } | undefined;
  let starting: Promise<Info> | undefined;

  async function listen(): Promise<Info> {
    const server = createServer(
      { ...limits, keepAliveTimeoutBuffer: KEEP_ALIVE_BUFFER_MS },
      async (request, response) => {
        try {
          await answer(request, response, running?.info);
        } catch (error) {
          if (response.headersSent) response.destroy();
          failed(error, response);
        }
      },
    );
    if (upgrade) {
      server.on('upgrade', async (request, socket, head) => {
        upgraded.add(socket);
        socket.once('close', () => upgraded.delete(socket));
        // Without a listener, a caller who breaks off would end the app.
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
    // Without a listener, a machine that is out of file descriptors would end the app.
    server.on('error', ({ message }) => log(`socket error while serving (${message})`));
    const address = server.address();
    if (typeof address !== 'object' || !address) throw new Error('The server has no port.');
    const info = opened(address.port);
    running = { server, info };
    return info;
  }

  function cutAll(server: Server): void {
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
      cutAll(running.server);
    },
    async stop() {
      await starting?.catch(() => {});
      const server = running?.server;
      if (!server) return;
      running = undefined;
      const closed = once(server, 'close');
      server.close();
      closing?.();
      // What that still had answered is on its way before the connections are cut.
      await setImmediate();
      cutAll(server);
      await closed;
    },
  });
}

/** Takes the same time wherever the two differ. */
export function matchesSecret(presented: string, secret: string): boolean {
  const given = Buffer.from(presented);
  const expected = Buffer.from(secret);
  return given.length === expected.length && timingSafeEqual(given, expected);
}

/** The token behind the word "Bearer", in any case; empty when there is none. */
export function bearerToken(header: string | undefined): string {
  return /^Bearer[ \t]+(\S+)$/i.exec(header?.trim() ?? '')?.[1] ?? '';
}

export interface BodyLimits {
  readonly maxBytes: number;
  /** From now to the last byte. */
  readonly timeoutMs?: number | undefined;
}

/** Why there is no body: more than the limit, not there in time, or broken off. */
export type BodyFailure = 'too-large' | 'late' | 'broken';

/** Answers the pieces as they came: put together, a large body would be there twice. */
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

/** Why a caller is not heard: it is on another machine, or does not know the server's token. */
export type CallerRefusal = 'not-local' | 'unauthorized';

/** Without a token, because the server is about to start or to stop, nobody is heard. */
export function refusalOfCaller(
  { socket, headers }: IncomingMessage,
  token: string | undefined,
): CallerRefusal | undefined {
  if (!isLoopbackAddress(socket.remoteAddress)) return 'not-local';
  const known = token !== undefined && matchesSecret(bearerToken(headers.authorization), token);
  return known ? undefined : 'unauthorized';
}

/** Why a call reaches no route. */
export type RequestRefusal = 'unknown-path' | 'not-post' | BodyFailure | 'not-json';

/** The route that the caller wants, by its path alone, and the JSON that was posted to it. */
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

/** How long a caller may go on sending after an answer that did not wait for its whole body. */
const LINGER_MS = 1000;

/**
 * Sends a whole answer, once: to a caller that has one, or is gone, nothing. An answer to half a body
 * closes the connection, but only when the caller has had the time to read it; an end in the middle
 * of its sending would be all that it hears.
 */
export function sendResponse(
  response: ServerResponse,
  status: number,
  headers: OutgoingHttpHeaders,
  body = '',
): void {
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

export function sendJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  type = 'application/json',
): void {
  const headers = { 'content-type': type, 'cache-control': 'no-store' };
  sendResponse(response, status, headers, JSON.stringify(value));
}

/** Fires when the caller hangs up before it has its whole answer. */
export function clientDisconnectSignal(response: ServerResponse, reason?: string): AbortSignal {
  const leaving = new AbortController();
  response.once('close', () => {
    // With an error it was this side that closed.
    if (!response.writableFinished && !response.errored) {
      leaving.abort(reason === undefined ? undefined : new Error(reason));
    }
  });
  return leaving.signal;
}
