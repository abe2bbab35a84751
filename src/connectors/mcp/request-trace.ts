import { randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Log } from '../../common/log.ts';
import type { McpExchange } from './exchange.ts';

/** Describes a request in the log. Must not contain headers, tokens or content. */
export interface RequestDiagnostics {
  readonly log: Log;
  /** Purpose of the request, such as "tools/list" or "oauth.token". */
  readonly operation?: string | undefined;
  readonly connectorId?: string | undefined;
  /** Shared by all requests of one OAuth flow. */
  readonly flowId?: string | undefined;
  readonly resource?: string | undefined;
}

export type ExchangeOutcome = 'answered' | 'timeout' | 'network-error';

/** Logs the start and the end of one exchange, with its duration and size. */
export interface RequestTrace {
  headers(status: number, headers: IncomingHttpHeaders): void;
  chunk(bytes: number): void;
  /** Call when the response to a JSON-RPC request has arrived. Later calls have no effect. */
  result(): void;
  bodyEnd(): void;
  end(outcome: ExchangeOutcome, failure?: unknown): void;
}

const SILENT: RequestTrace = { headers() {}, chunk() {}, result() {}, bodyEnd() {}, end() {} };

export function createRequestTrace({
  url,
  rpcId,
  diagnostics,
}: Pick<McpExchange, 'url' | 'rpcId' | 'diagnostics'>): RequestTrace {
  if (!diagnostics) return SILENT;
  const { log, operation, connectorId, flowId, resource } = diagnostics;
  const request = {
    event: 'http.request',
    requestId: randomUUID(),
    target: requestTarget(url),
    operation,
    connectorId,
    rpcId,
    flowId,
    resource: resource === undefined ? undefined : requestTarget(resource),
  };
  const startedAt = performance.now();
  const elapsed = () => Math.round(performance.now() - startedAt);
  const timings: Record<'headersMs' | 'firstByteMs' | 'rpcResultMs' | 'bodyEndMs', number | null> =
    { headersMs: null, firstByteMs: null, rpcResultMs: null, bodyEndMs: null };
  let bytes = 0;
  let status: number | null = null;
  let contentType: string | null = null;

  log(JSON.stringify({ ...request, phase: 'start' }));

  return {
    headers(code, headers) {
      timings.headersMs = elapsed();
      status = code;
      contentType = mediaType(headers['content-type']);
    },
    chunk(size) {
      timings.firstByteMs ??= elapsed();
      bytes += size;
    },
    result() {
      timings.rpcResultMs ??= elapsed();
    },
    bodyEnd() {
      timings.bodyEndMs = elapsed();
    },
    end(outcome, failure) {
      const result = { phase: 'end', outcome, elapsedMs: elapsed(), ...timings };
      const errorCodes = networkErrorCodes(failure);
      log(JSON.stringify({ ...request, ...result, bytes, status, contentType, errorCodes }));
    },
  };
}

const MEDIA_TYPES = ['application/json', 'text/event-stream'];

function mediaType(header: string | undefined): string {
  const type = header?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  return MEDIA_TYPES.includes(type) ? type : 'other';
}

/** Returns a URL's origin. The path can be secret, because some services identify users by it. */
function requestTarget(url: string): string {
  return URL.parse(url)?.origin ?? 'invalid-url';
}

const MAX_CAUSE_DEPTH = 4;
const MAX_INNER_ERRORS = 4;

/**
 * Returns codes such as "ECONNREFUSED" from an error, its causes, and its inner errors. A
 * connection that failed at several addresses has one inner error for each.
 */
export function networkErrorCodes(failure: unknown): readonly string[] {
  const codes = new Set<string>();
  const seen = new Set<unknown>();
  const visit = (value: unknown, depth: number) => {
    if (typeof value !== 'object' || !value || depth > MAX_CAUSE_DEPTH || seen.has(value)) return;
    seen.add(value);
    const { code, cause, errors } = Object(value);
    if (typeof code === 'string' && /^[A-Z][A-Z0-9_]{1,63}$/.test(code)) codes.add(code);
    visit(cause, depth + 1);
    if (!Array.isArray(errors)) return;
    for (const error of errors.slice(0, MAX_INNER_ERRORS)) visit(error, depth + 1);
  };
  visit(failure, 0);
  return [...codes];
}
