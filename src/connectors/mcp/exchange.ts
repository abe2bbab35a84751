import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { createConnectionPools } from '../../common/connection-pools.ts';
import { decompressBody } from '../../common/decompress-body.ts';
import { describeError } from '../../common/errors.ts';
import { type SendHttpRequest, sendHttpRequest, wasNeverSent } from '../../common/http-request.ts';
import { limitBody } from '../../common/limit-body.ts';
import {
  createResponseReader,
  isResponseTo,
  type JsonRpcMessage,
  type ResponseReader,
} from './json-rpc.ts';
import { createRequestTrace, networkErrorCodes, type RequestDiagnostics } from './request-trace.ts';

/** Timeout for the first requests to a server, while the user waits. */
export const CONNECT_PHASE_TIMEOUT_MS = 15_000;

export interface McpExchange {
  /** Default: `sendHttpRequest`. */
  readonly request?: SendHttpRequest | undefined;
  readonly url: string;
  readonly method: 'GET' | 'POST';
  readonly headers: OutgoingHttpHeaders;
  readonly body?: string | undefined;
  /**
   * With "same-origin", the request is repeated after a redirect on the same server, for example
   * from "/mcp" to "/mcp/". Use "none" for secrets such as refresh tokens.
   */
  readonly redirects: 'same-origin' | 'none';
  /** Size limit for the decompressed body. Default: that of `limitBody`. */
  readonly maxBytes?: number | undefined;
  /** Timeout for the whole exchange, including the body. */
  readonly timeoutMs: number;
  /** Aborts the exchange, which then returns a network error. */
  readonly signal?: AbortSignal | undefined;
  /** Id of a JSON-RPC request. If set, the outcome contains the response message. */
  readonly rpcId?: number | undefined;
  /** If undefined, nothing is logged. */
  readonly diagnostics?: RequestDiagnostics | undefined;
}

export type McpFetchOutcome =
  /** The server has responded, with any status. An endless body is cut off after the result. */
  | {
      readonly kind: 'answered';
      readonly status: number;
      readonly body: string;
      /** Null if the body has no JSON-RPC message. Undefined if `rpcId` is. */
      readonly message?: JsonRpcMessage | null;
      readonly sessionId?: string | undefined;
      readonly wwwAuthenticate?: string | undefined;
    }
  | ({ readonly kind: 'timeout' } & Delivery)
  | ({ readonly kind: 'network-error'; readonly message: string } & Delivery);

interface Delivery {
  /** True if there was no connection, so that the server cannot have received the request. */
  readonly notConnected: boolean;
}

export function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

/**
 * Many servers close idle connections after two or five seconds, without notice. A request that is
 * sent at that moment is lost, so idle connections are closed earlier.
 */
const CONNECTIONS = createConnectionPools({ idleMs: 1000 });

/** Time for a server to end the body after the result. Some never do. */
const BODY_END_TIMEOUT_MS = 250;

const MAX_REDIRECTS = 5;
const REDIRECT_STATUSES = [301, 302, 307, 308];

/** Sends a request of a connector, and reads the whole response. Never rejects. */
export async function boundedMcpFetch(exchange: McpExchange): Promise<McpFetchOutcome> {
  const timeout = new AbortController();
  const end = () => timeout.abort();
  let timer = setTimeout(end, exchange.timeoutMs);
  const { rpcId } = exchange;
  const trace = createRequestTrace(exchange);
  const reader = rpcId === undefined ? undefined : createResponseReader(rpcId);
  const signal = AbortSignal.any([timeout.signal, ...(exchange.signal ? [exchange.signal] : [])]);
  let hasResult = false;
  let isReceived = false;
  try {
    const response = await sendExchange(exchange, signal);
    isReceived = true;
    const { statusCode: status = 0, headers } = response;
    trace.headers(status, headers);
    // A character may be split between two chunks.
    const decoder = new TextDecoder();
    const text: string[] = [];
    const chunks = readResumable(exchange, response, reader, signal);
    try {
      for await (const chunk of limitBody(chunks, exchange.maxBytes)) {
        const decoded = decoder.decode(chunk, { stream: true });
        text.push(decoded);
        trace.chunk(chunk.length);
        if (hasResult || !reader?.read(decoded)) continue;
        hasResult = true;
        trace.result();
        clearTimeout(timer);
        timer = setTimeout(end, BODY_END_TIMEOUT_MS);
      }
    } catch (error) {
      if (!hasResult) throw error;
    }
    const body = text.join('') + decoder.decode();
    const message = reader?.end(body);
    trace.bodyEnd();
    if (message && isResponseTo(message, rpcId)) trace.result();
    trace.end('answered');
    const sessionId = headers['mcp-session-id'];
    return {
      kind: 'answered',
      status,
      body,
      ...(message !== undefined && { message }),
      sessionId: typeof sessionId === 'string' ? sessionId : undefined,
      wwwAuthenticate: headers['www-authenticate'],
    };
  } catch (error) {
    const notConnected = !isReceived && wasNeverSent(error);
    if (timeout.signal.aborted) {
      trace.end('timeout');
      return { kind: 'timeout', notConnected };
    }
    trace.end('network-error', error);
    const codes = networkErrorCodes(error);
    return {
      kind: 'network-error',
      message:
        codes.length > 0 ? `${describeError(error)} [${codes.join()}]` : describeError(error),
      notConnected,
    };
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Yields the body's chunks. If the body is an event stream that ends before the result, requests
 * the missing events from the server.
 */
async function* readResumable(
  exchange: McpExchange,
  first: IncomingMessage,
  reader: ResponseReader | undefined,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  for (let response = first; ; ) {
    let failure: unknown;
    try {
      yield* decompressBody(response);
    } catch (error) {
      failure = error;
    }
    const resumePoint = reader?.resumePoint();
    if (!resumePoint || signal.aborted) {
      if (failure) throw failure;
      return;
    }
    await sleep(resumePoint.waitMs, undefined, { signal });
    const headers = { ...exchange.headers, 'last-event-id': resumePoint.lastEventId };
    response = await sendExchange({ ...exchange, method: 'GET', headers, body: undefined }, signal);
    const { statusCode = 0 } = response;
    if (!isSuccess(statusCode)) throw new Error(`resuming the stream was refused (${statusCode})`);
  }
}

/** Sends the request, and repeats it after a redirect if the exchange allows that. */
async function sendExchange(exchange: McpExchange, signal: AbortSignal): Promise<IncomingMessage> {
  const { request = sendHttpRequest, method, redirects } = exchange;
  const body = exchange.body === undefined ? [] : [Buffer.from(exchange.body)];
  const headers = {
    // Some servers refuse requests without a user agent.
    'user-agent': BRAND_SHORT_NAME.replaceAll(' ', ''),
    ...(exchange.body !== undefined && { 'content-length': Buffer.byteLength(exchange.body) }),
    ...exchange.headers,
  };
  let url = exchange.url;
  for (let followed = 0; ; followed += 1) {
    const response = await request(url, {
      method,
      headers,
      body,
      signal,
      connections: CONNECTIONS,
    });
    const next = redirects === 'same-origin' && sameOriginRedirect(url, response);
    if (!next || followed === MAX_REDIRECTS) return response;
    response.destroy();
    url = next;
  }
}

/** Returns the URL to which a response redirects, if it is on the same origin. */
function sameOriginRedirect(
  url: string,
  { statusCode = 0, headers: { location } }: IncomingMessage,
): string | undefined {
  if (!REDIRECT_STATUSES.includes(statusCode) || location === undefined) return undefined;
  const target = URL.parse(location, url);
  return target?.origin === new URL(url).origin ? target.href : undefined;
}
