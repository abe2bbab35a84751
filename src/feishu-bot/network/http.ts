import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { clientDisconnectSignal } from '../../common/loopback-server.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type { FetchOptions, NetworkFetch } from '../../platform/index.ts';
import { FeishuRelayError, feishuNetworkTarget } from './target.ts';

/** Sends the bot's request to the address and streams the response back. Rejects if either fails. */
export type FeishuHttp = (
  request: IncomingMessage,
  response: ServerResponse,
  url: string,
) => Promise<void>;

/** Feishu gets this as the `authorization` header. The bot's own one contains the app's token. */
const AUTH_HEADER = 'x-ravk-feishu-upstream-authorization';
const TIMEOUT_HEADER = 'x-ravk-feishu-timeout';
const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_TIMEOUT_MS = 120_000;

/** Prefixes of headers that concern only one connection, or only the relay itself. */
const NOT_SENT =
  /^(host|connection|content-length|transfer-encoding|authorization|proxy-authorization|x-ravk-)/i;
const NOT_RETURNED =
  /^(connection|transfer-encoding|content-length|content-encoding|set-cookie|proxy-authenticate|x-ravk-)/i;

const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 5;

export function createSystemFeishuHttp(fetch: NetworkFetch): FeishuHttp {
  /** Follows redirects within Feishu only. */
  async function follow(url: string, options: FetchOptions, redirects = 0): Promise<Response> {
    const response = await fetch(url, { ...options, redirect: 'manual' });
    if (!REDIRECTS.includes(response.status)) return response;
    const location = response.headers.get('location');
    await response.body?.cancel();
    if (location === null || redirects === MAX_REDIRECTS) {
      throw new FeishuRelayError('redirect-limit');
    }
    const next = feishuNetworkTarget(URL.parse(location, url)?.href);
    const redirected = optionsAfterRedirect(options, response.status);
    const isSameOrigin = new URL(next).origin === new URL(url).origin;
    const allowed = isSameOrigin ? redirected : withoutHeader(redirected, 'authorization');
    return follow(next, allowed, redirects + 1);
  }

  return (request, response, url) =>
    withTimeout(
      {
        milliseconds: timeoutOf(request.headers),
        exceeded: () => new DOMException('Feishu takes too long.', 'TimeoutError'),
        signal: clientDisconnectSignal(response),
      },
      async (signal) => {
        const { method = 'POST' } = request;
        const upstream = await follow(url, {
          method,
          headers: headersFor(request),
          signal,
          // Feishu may respond before it has read the whole body. The iterator then ends early, and
          // must not close the connection that the response is sent through.
          ...(hasBody(request) && { body: request.iterator({ destroyOnReturn: false }) }),
        });
        const headers = [...upstream.headers].filter(([name]) => !NOT_RETURNED.test(name));
        response.writeHead(upstream.status, Object.fromEntries(headers));
        if (upstream.body) await pipeline(Readable.fromWeb(upstream.body), response, { signal });
        else response.end();
        // Discards the rest of the body, which would block the bot's next request.
        request.resume();
      },
    );
}

/** Returns whether a body follows. Some servers refuse an empty one that is sent in chunks. */
function hasBody({ method = 'POST', headers }: IncomingMessage): boolean {
  const { 'content-length': length = '0', 'transfer-encoding': encoding } = headers;
  return !isRead(method) && (encoding !== undefined || length !== '0');
}

function isRead(method: string): boolean {
  return method === 'GET' || method === 'HEAD';
}

function timeoutOf({ [TIMEOUT_HEADER]: header }: IncomingHttpHeaders): number {
  const wanted = Number(header);
  return Number.isFinite(wanted) && wanted > 0
    ? Math.min(wanted, MAX_TIMEOUT_MS)
    : DEFAULT_TIMEOUT_MS;
}

function headersFor({ headersDistinct, headers }: IncomingMessage): Record<string, string> {
  const kept = Object.entries(headersDistinct).filter(([name]) => !NOT_SENT.test(name));
  const { [AUTH_HEADER]: authorization } = headers;
  return {
    ...Object.fromEntries(kept.map(([name, values = []]) => [name, values.join(', ')])),
    ...(typeof authorization === 'string' && { authorization }),
  };
}

/**
 * Returns the options for the next request, which never repeats a body. Throws if the redirect asks
 * for that.
 */
function optionsAfterRedirect(options: FetchOptions, status: number): FetchOptions {
  const { method = 'GET', body, ...rest } = options;
  if (isRead(method)) return options;
  if (status !== 303 && !(status < 303 && method === 'POST')) {
    throw new FeishuRelayError('write-redirect-refused');
  }
  return withoutHeader({ ...rest, method: 'GET' }, 'content-type');
}

function withoutHeader(options: FetchOptions, name: string): FetchOptions {
  const { [name]: _, ...headers } = options.headers ?? {};
  return { ...options, headers };
}
