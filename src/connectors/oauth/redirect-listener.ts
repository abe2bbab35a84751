import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { BRAND_SHORT_NAME, brandConfig } from '../../common/brand.ts';
import { AUTH_LOOPBACK_HOST, authRedirectUri } from '../../common/environment.ts';
import type { Language } from '../../common/language.ts';
import { renderCallbackPage } from './callback-page.ts';
import type { CallbackPageOutcome } from './texts.ts';

/** Where the browser comes back from one authorization. */
export interface CallbackListener {
  readonly redirectUri: string;
  readonly port: number;
  /** Settles once. */
  readonly result: Promise<CallbackResult>;
  /** Without a result by now that is "cancelled". Settles when the port is free. */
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
  /** Whoever comes without the state of this authorization changes nothing. */
  readonly isExpectedState: (state: string) => boolean;
  /** Where the browser goes on after this error, if that is not the end. */
  readonly afterError?: ((error: string) => string | undefined) | undefined;
}

const LOOPBACK_CALLBACK_PATH = brandConfig.auth.callbackPath;
const DEFAULT_TIMEOUT_MS = 15 * 60_000;
/** For a browser to take a page that is being sent when the listener closes. */
const PAGE_LIMIT_MS = 1000;

/** Rejects when 127.0.0.1 cannot be bound. */
export async function startLoopbackCallbackServer(
  options: CallbackListenerOptions,
): Promise<CallbackListener> {
  const { locale = 'en', productName = BRAND_SHORT_NAME, isExpectedState, afterError } = options;
  const { timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  const result = Promise.withResolvers<CallbackResult>();
  const servers: Server[] = [];
  /** Pages that are being sent. */
  const pages = new Set<Promise<void>>();
  let closed: Promise<void> | undefined;
  let deadline: NodeJS.Timeout | undefined;

  /** Only the first outcome counts. */
  function settle(outcome: CallbackResult): void {
    clearTimeout(deadline);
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
    // The person would else see a broken connection in place of the page.
    await Promise.race([Promise.all(pages), wait(PAGE_LIMIT_MS, undefined, { ref: false })]);
    for (const server of servers) server.closeAllConnections();
    await Promise.all(ends);
  }

  async function listen(host: string, port: number): Promise<number> {
    const server = createServer(answer);
    server.listen(port, host);
    await once(server, 'listening');
    server.on('error', ({ message }) => finish({ kind: 'failed', message }));
    servers.push(server);
    const address = server.address();
    if (typeof address !== 'object' || !address) throw new Error('The listener has no port.');
    return address.port;
  }

  function answer(request: IncomingMessage, response: ServerResponse): void {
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
  // Some browsers take "localhost" for this one. A machine without it does with the other.
  await listen('::1', port).catch(() => {});
  deadline = setTimeout(() => finish({ kind: 'timeout' }), timeoutMs).unref();
  return Object.freeze<CallbackListener>({
    redirectUri: authRedirectUri(port),
    port,
    result: result.promise,
    close,
  });
}

/** What one request means. Without an outcome the listener goes on waiting. */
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

/** Settles when the page is on its way, or nobody wants it any more. */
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
