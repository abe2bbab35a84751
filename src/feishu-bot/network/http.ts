import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { clientDisconnectSignal } from '../../common/loopback-server.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import type { FetchOptions, NetworkFetch } from '../../platform/index.ts';
import { FeishuRelayError, feishuNetworkTarget } from './target.ts';

/** Repeats the bot's request at the address, and streams the answer back. Fails with whatever fails. */
export type FeishuHttp = (
  request: IncomingMessage,
  response: ServerResponse,
  url: string,
) => Promise<void>;

/** Goes to Feishu in place of the bot's own, which holds the app's token. */
const AUTH_HEADER = 'x-ravk-feishu-upstream-authorization';
const TIMEOUT_HEADER = 'x-ravk-feishu-timeout';
const DEFAULT_TIMEOUT_MS = 30_000;
const LONGEST_TIMEOUT_MS = 120_000;

/** By how their names begin: what concerns one connection alone, or the relay. */
const NOT_SENT =
  /^(host|connection|content-length|transfer-encoding|authorization|proxy-authorization|x-ravk-)/i;
const NOT_ANSWERED =
  /^(connection|transfer-encoding|content-length|content-encoding|set-cookie|proxy-authenticate|x-ravk-)/i;

const REDIRECTS = [301, 302, 303, 307, 308];
const MOST_REDIRECTS = 5;

export function createSystemFeishuHttp(fetch: NetworkFetch): FeishuHttp {
  /** Every address on the way has to be one of Feishu's. */
  async function follow(url: string, sent: FetchOptions, redirects = 0): Promise<Response> {
    const answer = await fetch(url, { ...sent, redirect: 'manual' });
    if (!REDIRECTS.includes(answer.status)) return answer;
    const location = answer.headers.get('location');
    await answer.body?.cancel();
    if (location === null || redirects === MOST_REDIRECTS) {
      throw new FeishuRelayError('redirect-limit');
    }
    const next = feishuNetworkTarget(URL.parse(location, url)?.href);
    const redirected = afterRedirect(sent, answer.status);
    const known = new URL(next).origin === new URL(url).origin;
    return follow(next, known ? redirected : without(redirected, 'authorization'), redirects + 1);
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
        const answer = await follow(url, {
          method,
          headers: headersFor(request),
          signal,
          // An early answer ends the sending, and must not end the connection that it goes back by.
          ...(!isRead(method) && { body: request.iterator({ destroyOnReturn: false }) }),
        });
        const headers = [...answer.headers].filter(([name]) => !NOT_ANSWERED.test(name));
        response.writeHead(answer.status, Object.fromEntries(headers));
        if (answer.body) await pipeline(Readable.fromWeb(answer.body), response, { signal });
        else response.end();
        // What Feishu did not wait for would else stay in the way of the bot's next request.
        request.resume();
      },
    );
}

function isRead(method: string): boolean {
  return method === 'GET' || method === 'HEAD';
}

function timeoutOf({ [TIMEOUT_HEADER]: header }: IncomingHttpHeaders): number {
  const wanted = Number(header);
  return Number.isFinite(wanted) && wanted > 0
    ? Math.min(wanted, LONGEST_TIMEOUT_MS)
    : DEFAULT_TIMEOUT_MS;
}

function headersFor({ headersDistinct, headers }: IncomingMessage): Record<string, string> {
  const sent = Object.entries(headersDistinct).filter(([name]) => !NOT_SENT.test(name));
  const { [AUTH_HEADER]: authorization } = headers;
  return {
    ...Object.fromEntries(sent.map(([name, values = []]) => [name, values.join(', ')])),
    ...(typeof authorization === 'string' && { authorization }),
  };
}

/** What was to be written goes to nobody else: either it is done, or the bot has to know. */
function afterRedirect(sent: FetchOptions, status: number): FetchOptions {
  const { method = 'GET', body, ...rest } = sent;
  if (isRead(method)) return sent;
  if (status !== 303 && !(status < 303 && method === 'POST')) {
    throw new FeishuRelayError('write-redirect-refused');
  }
  return without({ ...rest, method: 'GET' }, 'content-type');
}

function without(sent: FetchOptions, header: string): FetchOptions {
  const { [header]: _, ...headers } = sent.headers ?? {};
  return { ...sent, headers };
}
