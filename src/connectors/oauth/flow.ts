import { randomUUID } from 'node:crypto';
import { describeError } from '../../common/errors.ts';
import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { isRecord, parseJsonObject } from '../../common/records.ts';
import { redact } from '../../common/redact.ts';
import { externalText } from '../external-text.ts';
import {
  boundedMcpFetch,
  isSuccess,
  type McpExchange,
  type McpFetchOutcome,
} from '../mcp/exchange.ts';
import type { OAuthDiscovery } from './discovery.ts';

/** Shared by the requests of one connect, refresh, revocation or exchange. */
export interface OAuthFlow {
  /** Sends one request, with the timeout and the size limit of the flow. */
  send(
    operation: string,
    exchange: Pick<McpExchange, 'url' | 'method' | 'headers' | 'body' | 'redirects'>,
  ): Promise<McpFetchOutcome>;
  readonly discovery: OAuthDiscovery;
  readonly log: Log;
}

export interface OAuthFlowOptions {
  readonly request: SendHttpRequest | undefined;
  readonly timeoutMs: number;
  readonly log: Log;
}

/**
 * Size limit for metadata, which becomes part of a URL, and for tokens, which are stored in one
 * file for all connectors. The largest real documents have a tenth of this size.
 */
const MAX_DOCUMENT_BYTES = 1024 * 1024;

export function createOAuthFlow(options: OAuthFlowOptions, discovery: OAuthDiscovery): OAuthFlow {
  const { request, timeoutMs, log } = options;
  const diagnostics = { log, flowId: randomUUID(), resource: discovery.resource };
  return {
    send: (operation, exchange) =>
      boundedMcpFetch({
        ...exchange,
        request,
        timeoutMs,
        maxBytes: MAX_DOCUMENT_BYTES,
        diagnostics: { ...diagnostics, operation },
      }),
    discovery,
    log,
  };
}

/** Ends a flow. Caught in the flow, which returns it as a result. */
export class OAuthFlowError extends Error {
  override readonly name = 'OAuthFlowError';
  readonly code: string;
  /** True if the same call could succeed later. */
  readonly retryable: boolean;

  constructor(code: string, message: string, retryable = false) {
    super(message);
    this.code = code;
    this.retryable = retryable;
  }
}

export interface OAuthFlowFailure {
  readonly code: string;
  readonly message: string;
  readonly retryable: boolean;
}

export function describeFlowError(error: unknown): OAuthFlowFailure {
  const message = redact(describeError(error));
  return error instanceof OAuthFlowError
    ? { code: error.code, message, retryable: error.retryable }
    : { code: 'unexpected_error', message, retryable: false };
}

/** Returns the JSON object in a response. `what` names the document in the error's message. */
export function expectJsonObject(
  outcome: McpFetchOutcome,
  code: string,
  what: string,
): Readonly<Record<string, unknown>> {
  if (outcome.kind === 'timeout') {
    throw new OAuthFlowError(code, `Timed out fetching ${what}`, true);
  }
  if (outcome.kind === 'network-error') {
    throw new OAuthFlowError(code, `Could not fetch ${what}: ${outcome.message}`, true);
  }
  const { status, body } = outcome;
  const document = isSuccess(status) ? parseJsonObject(body) : undefined;
  if (document) return document;
  const reason = isSuccess(status)
    ? `${what} was not a JSON object`
    : `Fetching ${what} answered ${status}`;
  // A web page probably comes from a company's web filter. But many servers send one themselves for
  // an address that they don't have (404).
  const isForeignPage = status !== 404 && /^\s*</.test(body);
  throw new OAuthFlowError(code, reason, status >= 500 || isForeignPage);
}

export interface ErrorFields {
  readonly error?: string | undefined;
  readonly description?: string | undefined;
  readonly orvaneError?: string | undefined;
}

/** Reads why a server refuses a request. Some servers nest the fields in an "error" object. */
export function readErrorFields(body: string): ErrorFields {
  const fields = parseJsonObject(body);
  if (!fields) return {};
  const nested = isRecord(fields.error) ? fields.error : {};
  return {
    error: externalText(fields.error) ?? externalText(nested.code),
    description:
      externalText(fields.error_description) ??
      externalText(nested.message) ??
      externalText(nested.description),
    orvaneError: externalText(fields.orvane_error) ?? externalText(nested.orvane_error),
  };
}
