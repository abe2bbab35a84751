import * as http from 'node:http';
import * as https from 'node:https';
import { pipeline, Readable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';
import {
  type ConnectionPools,
  closeStaleConnections,
  createConnectionPools,
} from '../../common/connection-pools.ts';
import { decompressBody } from '../../common/decompress-body.ts';
import type { FetchOptions, NetworkFetch } from '../platform.ts';
import { type ProxySettings, proxyFor } from './system-proxy.ts';

const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 5;
const WITHOUT_BODY = [204, 205, 304];
/** Chunk size for bodies in memory, small enough to report progress. */
const CHUNK_BYTES = 256 * 1024;
/**
 * Timeout for connecting. After a sleep or a VPN change, packets can get lost for good, and only a
 * new connection succeeds.
 */
const CONNECTION_TIMEOUT_MS = 10_000;
/** A new connection needs two round trips more than a reused one. */
const IDLE_CONNECTION_MS = 30_000;
/** Methods that change nothing on the server, so that a lost request can be sent again. */
const READING_METHODS = ['GET', 'HEAD'];

/**
 * Sends the app's own requests, without cookies and without a cache. Requests that change something
 * on the server have a connection of their own, because a server may just be closing an idle one.
 */
export function createNetworkFetch(
  proxies: () => Promise<ProxySettings>,
  connectionTimeoutMs = CONNECTION_TIMEOUT_MS,
): NetworkFetch {
  /** Reusable connections by proxy. */
  const pools = new Map<string | undefined, ConnectionPools>();

  function poolFor(protocol: 'http:' | 'https:', proxy: string | undefined): http.Agent {
    const pool = pools.get(proxy) ?? createConnectionPools({ idleMs: IDLE_CONNECTION_MS, proxy });
    pools.set(proxy, pool);
    closeStaleConnections(pool[protocol]);
    return pool[protocol];
  }

  async function exchange(
    address: URL,
    options: FetchOptions,
    mayReuse = READING_METHODS.includes(options.method ?? 'GET'),
  ): Promise<Response> {
    const proxy = proxyFor(address, await proxies());
    const protocol = address.protocol === 'https:' ? 'https:' : 'http:';
    const { request: open, Agent } = protocol === 'https:' ? https : http;
    const agent = mayReuse
      ? poolFor(protocol, proxy)
      : new Agent({ proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } });
    const { method = 'GET', headers, signal, onSent } = options;
    const body = typeof options.body === 'string' ? Buffer.from(options.body) : options.body;
    // Node.js frames the body of a DELETE only if a header says how.
    const length =
      body instanceof Uint8Array
        ? { 'content-length': body.length }
        : body && { 'transfer-encoding': 'chunked' };
    signal?.throwIfAborted();

    return new Promise((resolve, reject) => {
      const request = open(address, {
        agent,
        method,
        headers: { ...headers, ...length },
        timeout: connectionTimeoutMs,
      });
      let content: Readable | undefined;
      const abort = () => {
        content?.destroy(signal?.reason);
        request.destroy(signal?.reason);
      };
      const end = () => {
        signal?.removeEventListener('abort', abort);
        // A server can respond before it has read the whole body, and never read the rest.
        request.destroy();
      };
      signal?.addEventListener('abort', abort);
      request.on('error', (error) => {
        end();
        const isStale = request.reusedSocket && !content && !signal?.aborted;
        if (isStale) resolve(exchange(address, options, false));
        else reject(error);
      });
      request.on('timeout', () => {
        // After connecting, only the caller decides how long to wait for the response.
        if (!request.socket?.connecting) return;
        const error = new Error(`${address.host} is out of reach.`);
        request.destroy(Object.assign(error, { code: 'ETIMEDOUT' }));
      });
      request.on('response', (message) => {
        const empty = method === 'HEAD' || WITHOUT_BODY.includes(message.statusCode ?? 0);
        content = (empty ? message : decompressBody(message)).once('close', end);
        try {
          resolve(createResponse(message, empty ? undefined : content));
        } catch (error) {
          content.destroy();
          reject(error);
        }
      });
      if (body) {
        // Rejects with the reason why the body failed. The request itself only reports an
        // interruption.
        const chunks = Readable.from(
          countSent(isStream(body) ? body : splitIntoChunks(body), onSent),
        );
        pipeline(chunks, request, (error) => error && reject(error));
      } else request.end();
    });
  }

  async function follow(address: URL, options: FetchOptions, redirects: number): Promise<Response> {
    const response = await exchange(address, options);
    const location = response.headers.get('location');
    const { redirect = 'follow' } = options;
    if (redirect === 'manual' || !REDIRECTS.includes(response.status) || location === null) {
      return response;
    }
    await response.body?.cancel();
    const target = new URL(location, address);
    const next = optionsAfterRedirect(options, response.status);
    if (redirect === 'error') throw new Error(`${address.origin} redirects a request.`);
    if (redirects === 0) throw new Error(`${address.origin} redirects without end.`);
    if (target.origin !== address.origin && carriesSecret(options)) {
      throw new Error(`${address.origin} redirects a request with a secret to ${target.origin}.`);
    }
    if (next.body && isStream(next.body)) {
      throw new Error(`${address.origin} redirects a body that is already sent.`);
    }
    return follow(target, next, redirects - 1);
  }

  return (url, options = {}) => follow(new URL(url), options, MAX_REDIRECTS);
}

/**
 * Returns the options for the next request. After these status codes, all clients continue with
 * GET.
 */
function optionsAfterRedirect(options: FetchOptions, status: number): FetchOptions {
  const changes = status === 303 || (status < 303 && options.method === 'POST');
  if (!changes) return options;
  const { body, headers = {}, ...rest } = options;
  const kept = Object.entries(headers).filter(([name]) => !/^content-/i.test(name));
  return { ...rest, method: 'GET', headers: Object.fromEntries(kept) };
}

/** Returns whether the request contains a secret. Any body may contain a token. */
function carriesSecret({ headers = {}, body }: FetchOptions): boolean {
  return body !== undefined || Object.keys(headers).some((name) => /^authorization$/i.test(name));
}

type Body = NonNullable<FetchOptions['body']>;

function isStream(body: Body): body is AsyncIterable<Uint8Array> {
  return typeof body === 'object' && Symbol.asyncIterator in body;
}

async function* splitIntoChunks(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
    // Otherwise a fast server would block all other work until the last chunk.
    if (start > 0) await setImmediate();
    yield bytes.subarray(start, start + CHUNK_BYTES);
  }
}

/** Counts the sent bytes. The next chunk is requested when the previous one was sent. */
async function* countSent(
  chunks: AsyncIterable<Uint8Array>,
  onSent: FetchOptions['onSent'],
): AsyncGenerator<Uint8Array> {
  let sent = 0;
  for await (const chunk of chunks) {
    yield chunk;
    sent += chunk.length;
    onSent?.(sent);
  }
}

function createResponse(message: http.IncomingMessage, content: Readable | undefined): Response {
  const { statusCode: status = 0, headersDistinct } = message;
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(headersDistinct)) {
    for (const value of values) headers.append(name, value);
  }
  if (!content) {
    message.resume();
    return new Response(null, { status, headers });
  }
  if (content !== message) {
    // These headers describe the compressed content.
    headers.delete('content-encoding');
    headers.delete('content-length');
  }
  return new Response(Readable.toWeb(content), { status, headers });
}
