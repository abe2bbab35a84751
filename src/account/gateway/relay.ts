import { randomUUID } from 'node:crypto';
import type {
  IncomingHttpHeaders,
  IncomingMessage,
  OutgoingHttpHeaders,
  ServerResponse,
} from 'node:http';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { Language } from '../../common/language.ts';
import { limitBody } from '../../common/limit-body.ts';
import { clientDisconnectSignal, readBody } from '../../common/loopback-server.ts';
import {
  type BrokerErrorCode,
  gatewayErrorCode,
  gatewayFailureSentence,
  isRewordCandidate,
  sendBrokerError,
  sendErrorMessage,
} from './failures.ts';
import type { GatewayRoute } from './routes.ts';
import {
  describeUpstreamFailure,
  type GatewayAccess,
  requestFromGateway,
  requireFromGateway,
} from './upstream.ts';

export interface RelayOptions extends GatewayAccess {
  readonly locale: () => Language;
}

export interface RelayedRequest {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly path: string;
  /** Starts with "?", or is empty. */
  readonly query: string;
  readonly route: GatewayRoute;
}

const PASSED_RESPONSE_HEADERS = ['x-request-id', 'retry-after', 'x-zavro-charged-microcredits'];
/** The gateway bills by this id, so only ids that it accepts are passed on. */
const REQUEST_ID = /^[a-zA-Z0-9][a-zA-Z0-9._:-]{0,127}$/;
const GATEWAY_REQUEST_ID = /^[\w.:-]{1,128}$/;
/**
 * Timeout for the body of an error response. Without the body, the error is reported without its
 * reason.
 */
const ERROR_BODY_TIMEOUT_MS = 10_000;
const RECOGNITION_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

/**
 * Forwards a request with the signed-in user's access token, and streams the response back. There
 * is no timeout, because only the caller decides how long to wait. Returns true if the gateway has
 * responded.
 */
export async function forward(options: RelayOptions, relayed: RelayedRequest): Promise<boolean> {
  const { gatewayBaseUrl, locale, log } = options;
  const { request, response, path, query, route } = relayed;
  const { method = '' } = request;
  const startedAt = performance.now();
  const callerSignal = clientDisconnectSignal(response);
  const recognition = logField(
    'recognitionId',
    request.headers['x-zavro-recognition-id'],
    RECOGNITION_ID,
  );

  const logRequest = (text: string, trace = recognition) =>
    log(`[broker] ${method} ${path} ${text}${trace}`);
  const logEnd = (outcome: unknown, trace?: string) => {
    const duration = Math.round(performance.now() - startedAt);
    logRequest(`${callerSignal.aborted ? 'cancelled by caller' : outcome} in ${duration}ms`, trace);
  };
  const refuse = (code: BrokerErrorCode, detail?: string): undefined => {
    sendBrokerError(response, code, locale(), detail);
  };

  /**
   * Sends the request to the gateway. A separate function, so that the request's body can be freed
   * while the response continues.
   */
  async function ask(): Promise<IncomingMessage | undefined> {
    const body = method === 'POST' ? await readBody(request, { maxBytes: route.maxBodyBytes }) : [];
    if (typeof body === 'string') return refuse('request_too_large');
    const token = await accessToken(options);
    if (callerSignal.aborted) return undefined;
    if (!token) return refuse('not_signed_in');

    if (recognition) logRequest('started');
    const url = `${gatewayBaseUrl}${path}${route.keepQuery ? query : ''}`;
    const headers = gatewayHeaders(request, body);
    try {
      const { mayRepeat } = route;
      const outgoing = { method, headers, body, signal: callerSignal, mayRepeat };
      const received = await requestFromGateway(token, options, url, outgoing);
      if (!received) return refuse('not_signed_in');
      // A tool may return a web page, but a model never does.
      return route.reword ? await requireFromGateway(received) : received;
    } catch (error) {
      if (callerSignal.aborted) {
        logEnd(undefined);
        return undefined;
      }
      const reason = describeUpstreamFailure(error);
      logRequest(`could not reach the Gateway at ${gatewayBaseUrl} (${reason})`);
      return refuse('gateway_unreachable', reason);
    }
  }

  const gatewayResponse = await ask();
  if (!gatewayResponse) return false;
  const { statusCode: status = 0, headers } = gatewayResponse;
  const trace =
    recognition &&
    recognition + logField('gatewayRequestId', headers['x-request-id'], GATEWAY_REQUEST_ID);

  if (route.reword && isRewordCandidate(status)) {
    const timeout = setTimeout(() => gatewayResponse.destroy(), ERROR_BODY_TIMEOUT_MS);
    const body = await buffer(limitBody(gatewayResponse)).catch(() => Buffer.alloc(0));
    clearTimeout(timeout);
    const code = gatewayErrorCode(body.toString());
    logEnd(`${status} (${code ?? 'no Gateway code'})`, trace);
    const explanation = gatewayFailureSentence(status, code, locale());
    if (explanation) {
      sendErrorMessage(
        response,
        status,
        code ?? `http_${status}`,
        explanation,
        passedHeaders(headers),
      );
    } else {
      response.writeHead(status, passedHeaders(headers, 'content-type')).end(body);
    }
    return true;
  }

  response.writeHead(status, {
    ...passedHeaders(headers, 'content-type'),
    ...(headers['content-type']?.includes('text/event-stream') && { 'cache-control': 'no-store' }),
  });
  // Send the headers now, because a model may think for a while before its first word.
  response.flushHeaders();
  try {
    await pipeline(gatewayResponse, response);
  } catch (error) {
    // `pipeline` has also closed the caller's connection, so that an incomplete response is not
    // taken for a complete one.
    if (!callerSignal.aborted)
      logRequest(`stream ended early (${describeUpstreamFailure(error)})`, trace);
  }
  logEnd(status, trace);
  return true;
}

async function accessToken({ getAccessToken, log }: RelayOptions): Promise<string | null> {
  try {
    return await getAccessToken();
  } catch {
    log('[broker] the session could not provide an access token');
    return null;
  }
}

/** Returns the only headers that the gateway gets, apart from the user's access token. */
function gatewayHeaders(
  { method, headers }: IncomingMessage,
  body: readonly Buffer[],
): OutgoingHttpHeaders {
  const id = headers['x-request-id'];
  return {
    accept: headers.accept ?? 'application/json',
    ...(method === 'POST' && {
      // If the connection breaks, the request may be sent again, and must be billed only once.
      'x-request-id': randomUUID(),
      'content-type': headers['content-type'] ?? 'application/json',
      'content-length': body.reduce((size, chunk) => size + chunk.length, 0),
    }),
    ...(typeof id === 'string' && REQUEST_ID.test(id) && { 'x-request-id': id }),
  };
}

function passedHeaders(
  gatewayResponse: IncomingHttpHeaders,
  ...more: string[]
): OutgoingHttpHeaders {
  const names = [...PASSED_RESPONSE_HEADERS, ...more].filter(
    (name) => gatewayResponse[name] !== undefined,
  );
  return Object.fromEntries(names.map((name) => [name, gatewayResponse[name]]));
}

/** Returns a text for the end of a log line. Empty if the id is missing or invalid. */
function logField(name: string, id: unknown, pattern: RegExp): string {
  return typeof id === 'string' && pattern.test(id) ? ` ${name}=${id}` : '';
}
