import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { BRAND_SHORT_NAME, brandConfig } from '../../common/brand.ts';
import { AUTH_LOOPBACK_HOST, authRedirectUri } from '../../common/environment.ts';
import type { Language } from '../../common/language.ts';
import { renderCallbackPage } from './callback-page.ts';
import type { CallbackPageOutcome } from './texts.ts';

/** Receives the redirect at the end of one authorization. */
export interface CallbackListener {
  readonly redirectUri: string;
  readonly port: number;
  /** Resolves with the first outcome. */
  readonly result: Promise<CallbackResult>;
  /** Closes the port. Without a result so far, the result is "cancelled". */
  close(): Promise<void>;
}

export type CallbackResult =
  | { readonly kind: 'code'; readonly code: string; readonly iss?: string | undefined }
  | {
      readonly kind: 'error';
      readonly error: string;
      readonly description?: string | undefined;
      readonly iss?: string | undefined;
      readonly orvaneError?: string | undefined;
    }
  | { readonly kind: 'timeout' }
  | { readonly kind: 'cancelled' }
  | { readonly kind: 'failed'; readonly message: string };

export interface CallbackListenerOptions {
  readonly locale?: Language | undefined;
  readonly productName?: string | undefined;
  readonly timeoutMs?: number | undefined;
  /** Returns true for the `state` of this authorization. Other requests are ignored. */
  readonly isExpectedState: (state: string) => boolean;
  /** Returns the URL of another attempt after this error, or undefined to end the authorization. */
  readonly afterError?: ((error: string) => string | undefined) | undefined;
}

const LOOPBACK_CALLBACK_PATH = brandConfig.auth.callbackPath;
const DEFAULT_TIMEOUT_MS = 15 * 60_000;
/** Time to finish sending the last page when the listener closes. */
const LAST_PAGE_TIMEOUT_MS = 1000;

/** Starts to listen for the redirect on a free port. Rejects if that fails on 127.0.0.1. */
export async function startLoopbackCallbackServer(
  options: CallbackListenerOptions,
): Promise<CallbackListener> {
  const { locale = 'en', productName = BRAND_SHORT_NAME, isExpectedState, afterError } = options;
  const { timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  const result = Promise.withResolvers<CallbackResult>();
  const servers: Server[] = [];
  /** Responses that are being sent. */
  const pages = new Set<Promise<void>>();
  let closed: Promise<void> | undefined;
  let timer: NodeJS.Timeout | undefined;

  /** Sets the result unless there is one. */
  function settle(outcome: CallbackResult): void {
    clearTimeout(timer);
    result.resolve(outcome);
  }

  function finish(outcome: CallbackResult): void {
    settle(outcome);
    void close();
  }

  function close(): Promise<void> {
    settle({ kind: 'cancelled' });
    closed ??= closeServers();
    return closed;
  }

  async function closeServers(): Promise<void> {
    const ends = servers.map((server) => new Promise((resolve) => server.close(resolve)));
    // Otherwise the browser may show a connection error instead of the last page.
    await Promise.race([Promise.all(pages), wait(LAST_PAGE_TIMEOUT_MS, undefined, { ref: false })]);
    for (const server of servers) server.closeAllConnections();
    await Promise.all(ends);
  }

  async function listen(host: string, port: number): Promise<number> {
    const server = createServer(handleRequest);
    server.listen(port, host);
    await once(server, 'listening');
    server.on('error', ({ message }) => finish({ kind: 'failed', message }));
    servers.push(server);
    const address = server.address();
    if (typeof address !== 'object' || !address) throw new Error('The listener has no port.');
    return address.port;
  }

  function handleRequest(request: IncomingMessage, response: ServerResponse): void {
    const { status, location, page, outcome } = read(request);
    if (location) response.setHeader('location', location);
    const sent = respond(response, status, renderCallbackPage(locale, page, productName));
    pages.add(sent);
    void sent.then(() => pages.delete(sent));
    if (!outcome) return;
    settle(outcome);
    void sent.then(close);
  }

  function read({ method, url = '' }: IncomingMessage): Callback {
    const address = URL.parse(url, `http://${AUTH_LOOPBACK_HOST}`);
    if (method !== 'GET' || address?.pathname !== LOOPBACK_CALLBACK_PATH) {
      return { status: 404, page: 'failure' };
    }
    const parameter = (name: string) => address.searchParams.get(name) || undefined;
    const state = parameter('state');
    const code = parameter('code');
    const error = parameter('error');
    const iss = parameter('iss');
    if (!state || !isExpectedState(state)) return { status: 400, page: 'failure' };
    if (error) {
      const location = afterError?.(error);
      if (location) return { status: 302, location, page: 'failure' };
      const orvaneError = parameter('orvane_error');
      const description = parameter('error_description');
      return {
        status: 400,
        page: errorOutcome(error, orvaneError),
        outcome: { kind: 'error', error, description, iss, orvaneError },
      };
    }
    if (!code) return { status: 400, page: 'failure' };
    return { status: 200, page: 'success', outcome: { kind: 'code', code, iss } };
  }

  const port = await listen(AUTH_LOOPBACK_HOST, 0);
  // Some browsers resolve "localhost" to the IPv6 address. Not every computer has one.
  await listen('::1', port).catch(() => {});
  timer = setTimeout(() => finish({ kind: 'timeout' }), timeoutMs).unref();
  return Object.freeze<CallbackListener>({
    redirectUri: authRedirectUri(port),
    port,
    result: result.promise,
    close,
  });
}

/** Response to one request. Without an outcome, the listener continues to wait. */
interface Callback {
  readonly status: number;
  readonly location?: string;
  readonly page: CallbackPageOutcome;
  readonly outcome?: CallbackResult;
}

function errorOutcome(error: string, orvaneError: string | undefined): CallbackPageOutcome {
  if (orvaneError === 'scope_not_granted') return 'not-granted';
  return error === 'access_denied' && !orvaneError ? 'cancelled' : 'failure';
}

/** Resolves when the page was sent or the browser has disconnected. */
async function respond(response: ServerResponse, status: number, page: string): Promise<void> {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    connection: 'close',
  });
  response.end(page);
  await new Promise((resolve) => {
    response.once('finish', resolve);
    response.once('close', resolve);
  });
}
