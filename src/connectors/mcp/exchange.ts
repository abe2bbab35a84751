import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { BRAND_SHORT_NAME } from '../../common/brand.ts';
import { decompressBody } from '../../common/decompress-body.ts';
import { describeError } from '../../common/errors.ts';
import {
  createConnectionPools,
  type SendHttpRequest,
  sendHttpRequest,
} from '../../common/http-request.ts';
import { limitBody } from '../../common/limit-body.ts';
import {
  answersRequest,
  createResponseReader,
  type JsonRpcMessage,
  type ResponseReader,
} from './json-rpc.ts';
import { createRequestTrace, networkErrorCodes, type RequestDiagnostics } from './request-trace.ts';

/** For the first requests to a server, which a person waits for. */
export const CONNECT_PHASE_TIMEOUT_MS = 15_000;

export interface McpExchange {
  /** Absent: the app's own, without a proxy. */
  readonly request?: SendHttpRequest | undefined;
  readonly url: string;
  readonly method: 'GET' | 'POST';
  readonly headers: OutgoingHttpHeaders;
  readonly body?: string | undefined;
  /**
   * Servers lead "/mcp" to "/mcp/", and the same request is sent there. What may only reach the server
   * that it was meant for, such as a refresh token, says 'none'.
   */
  readonly redirects: 'same-origin' | 'none';
  /** Absent: what any answer may have. */
  readonly maxBytes?: number | undefined;
  /** From the connection to the last byte of the body. */
  readonly timeoutMs: number;
  /** Ends the exchange early, with a network error. */
  readonly signal?: AbortSignal | undefined;
  /** Of a JSON-RPC request, whose answer then has a message. */
  readonly rpcId?: number | undefined;
  /** Without them nothing is logged. */
  readonly diagnostics?: RequestDiagnostics | undefined;
}

export type McpFetchOutcome =
  /** With any status, and the whole body: of one without end, what came with the result. */
  | {
      readonly kind: 'answered';
      readonly status: number;
      readonly body: string;
      /** Null for an answer that has none; absent unless it was looked for. */
      readonly message?: JsonRpcMessage | null;
      readonly sessionId?: string | undefined;
      readonly wwwAuthenticate?: string | undefined;
    }
  | { readonly kind: 'timeout' }
  | {
      readonly kind: 'network-error';
      readonly message: string;
      /** True if there was no connection, so that the server cannot have received the request. */
      readonly notConnected: boolean;
    };

export function isSuccess(status: number): boolean {
  return status >= 200 && status < 300;
}

/**
 * Many servers close a connection after two idle seconds or five without a word, and a call that is on
 * its way by then is lost. Who calls again that late gets a new one.
 */
const CONNECTIONS = createConnectionPools({ idleMs: 1000 });

/** For a server to end what it has said. Some never do. */
const LONGEST_END_MS = 250;

const MAX_REDIRECTS = 5;
const REPEATING_REDIRECTS = [301, 302, 307, 308];
const NOT_CONNECTED_CODES = [
  'EAI_AGAIN',
  'ECONNREFUSED',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
];

/** One request and its whole answer: every one of the connectors goes through here. Never fails. */
export async function boundedMcpFetch(exchange: McpExchange): Promise<McpFetchOutcome> {
  const timeout = new AbortController();
  const end = () => timeout.abort();
  let timer = setTimeout(end, exchange.timeoutMs);
  const { rpcId } = exchange;
  const trace = createRequestTrace(exchange);
  const reader = rpcId === undefined ? undefined : createResponseReader(rpcId);
  const signal = AbortSignal.any([timeout.signal, ...(exchange.signal ? [exchange.signal] : [])]);
  let answered = false;
  try {
    const answer = await ask(exchange, signal);
    const { statusCode: status = 0, headers } = answer;
    trace.headers(status, headers);
    // A character may be split between two pieces.
    const decoder = new TextDecoder();
    const pieces: string[] = [];
    const parts = wholeBody(exchange, answer, reader, signal);
    try {
      for await (const chunk of limitBody(parts, exchange.maxBytes)) {
        const piece = decoder.decode(chunk, { stream: true });
        pieces.push(piece);
        trace.chunk(chunk.length);
        if (answered || !reader?.read(piece)) continue;
        answered = true;
        trace.result();
        clearTimeout(timer);
        timer = setTimeout(end, LONGEST_END_MS);
      }
    } catch (error) {
      if (!answered) throw error;
    }
    const body = pieces.join('') + decoder.decode();
    const message = reader?.end(body);
    trace.bodyEnd();
    if (message && answersRequest(message, rpcId)) trace.result();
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
    if (timeout.signal.aborted) {
      trace.end('timeout');
      return { kind: 'timeout' };
    }
    trace.end('network-error', error);
    const codes = networkErrorCodes(error);
    return {
      kind: 'network-error',
      message:
        codes.length > 0 ? `${describeError(error)} [${codes.join()}]` : describeError(error),
      notConnected: codes.some((code) => NOT_CONNECTED_CODES.includes(code)),
    };
  } finally {
    clearTimeout(timer);
  }
}

/**
 * A server may break off an answer before the result is there, as may the network. It gives the rest to
 * whoever names the last event that they have.
 */
async function* wholeBody(
  exchange: McpExchange,
  begun: IncomingMessage,
  reader: ResponseReader | undefined,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  for (let answer = begun; ; ) {
    let failure: unknown;
    try {
      yield* decompressBody(answer);
    } catch (error) {
      failure = error;
    }
    const gap = reader?.resumePoint();
    if (!gap || signal.aborted) {
      if (failure) throw failure;
      return;
    }
    await sleep(gap.waitMs, undefined, { signal });
    const headers = { ...exchange.headers, 'last-event-id': gap.lastEventId };
    answer = await ask({ ...exchange, method: 'GET', headers, body: undefined }, signal);
    const { statusCode = 0 } = answer;
    if (!isSuccess(statusCode)) throw new Error(`the rest was refused (${statusCode})`);
  }
}

async function ask(exchange: McpExchange, signal: AbortSignal): Promise<IncomingMessage> {
  const { request = sendHttpRequest, method, redirects } = exchange;
  const body = exchange.body === undefined ? [] : [Buffer.from(exchange.body)];
  const headers = {
    // Some servers turn away whoever does not name themselves.
    'user-agent': BRAND_SHORT_NAME.replaceAll(' ', ''),
    ...(exchange.body !== undefined && { 'content-length': Buffer.byteLength(exchange.body) }),
    ...exchange.headers,
  };
  let url = exchange.url;
  for (let followed = 0; ; followed += 1) {
    const answer = await request(url, { method, headers, body, signal, connections: CONNECTIONS });
    const next = redirects === 'same-origin' && sameOriginTarget(url, answer);
    if (!next || followed === MAX_REDIRECTS) return answer;
    answer.destroy();
    url = next;
  }
}

/** Where the answer leads to, when that is on the same server. */
function sameOriginTarget(
  url: string,
  { statusCode = 0, headers: { location } }: IncomingMessage,
): string | undefined {
  if (!REPEATING_REDIRECTS.includes(statusCode) || location === undefined) return undefined;
  const target = URL.parse(location, url);
  return target?.origin === new URL(url).origin ? target.href : undefined;
}
