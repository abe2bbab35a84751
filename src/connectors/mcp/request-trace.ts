import { randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Log } from '../../common/log.ts';
import type { McpExchange } from './exchange.ts';

/** What the log may know of a request: never a header, a token or a text. */
export interface RequestDiagnostics {
  readonly log: Log;
  /** What the request is for, such as "tools/list" or "oauth.token". */
  readonly operation?: string | undefined;
  readonly connectorId?: string | undefined;
  /** One for all the requests of an OAuth flow. */
  readonly flowId?: string | undefined;
  readonly resource?: string | undefined;
}

export type ExchangeOutcome = 'answered' | 'timeout' | 'network-error';

/** Notes how far one exchange got, and writes a line when it begins and when it ends. */
export interface RequestTrace {
  headers(status: number, headers: IncomingHttpHeaders): void;
  chunk(bytes: number): void;
  /** The message that ends a JSON-RPC request is there. Only the first time counts. */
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
  const moments: Record<'headersMs' | 'firstByteMs' | 'rpcResultMs' | 'bodyEndMs', number | null> =
    { headersMs: null, firstByteMs: null, rpcResultMs: null, bodyEndMs: null };
  let bytes = 0;
  let status: number | null = null;
  let contentType: string | null = null;

  log(JSON.stringify({ ...request, phase: 'start' }));

  return {
    headers(code, headers) {
      moments.headersMs = elapsed();
      status = code;
      contentType = mediaType(headers['content-type']);
    },
    chunk(size) {
      moments.firstByteMs ??= elapsed();
      bytes += size;
    },
    result() {
      moments.rpcResultMs ??= elapsed();
    },
    bodyEnd() {
      moments.bodyEndMs = elapsed();
    },
    end(outcome, failure) {
      const result = { phase: 'end', outcome, elapsedMs: elapsed(), ...moments };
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

/** Where a request goes. The path may be a secret: some services know their people by it alone. */
function requestTarget(url: string): string {
  return URL.parse(url)?.origin ?? 'invalid-url';
}

const MAX_CAUSE_DEPTH = 4;
const MAX_ERRORS_OF_ONE = 4;

/**
 * The codes, such as "ECONNREFUSED", of a failure, its causes, and the single failures of a connection
 * that was tried at several addresses.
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
    for (const error of errors.slice(0, MAX_ERRORS_OF_ONE)) visit(error, depth + 1);
  };
  visit(failure, 0);
  return [...codes];
}
