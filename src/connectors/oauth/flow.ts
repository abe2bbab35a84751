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

/** What the requests of one connect, refresh, revocation or exchange have in common. */
export interface OAuthFlow {
  /** One step's request. None takes longer than the flow's limit. */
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
 * Of metadata, which goes into the address that the browser opens, and of tokens, which are kept in one
 * file for all connectors. Those with the most scopes have a tenth of it.
 */
const LONGEST_DOCUMENT = 1024 * 1024;

export function createOAuthFlow(options: OAuthFlowOptions, discovery: OAuthDiscovery): OAuthFlow {
  const { request, timeoutMs, log } = options;
  const diagnostics = { log, flowId: randomUUID(), resource: discovery.resource };
  return {
    send: (operation, exchange) =>
      boundedMcpFetch({
        ...exchange,
        request,
        timeoutMs,
        maxBytes: LONGEST_DOCUMENT,
        diagnostics: { ...diagnostics, operation },
      }),
    discovery,
    log,
  };
}

/** A step that ended its flow. The flow makes it one of its results. */
export class OAuthFlowError extends Error {
  override readonly name = 'OAuthFlowError';
  readonly code: string;
  /** Whether the same call could succeed later. */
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

/** `what` names the document in the error's message. */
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
  if (!isSuccess(status)) {
    throw new OAuthFlowError(code, `Fetching ${what} answered ${status}`, status >= 500);
  }
  const document = parseJsonObject(body);
  if (!document) throw new OAuthFlowError(code, `${what} was not a JSON object`);
  return document;
}

export interface ErrorFields {
  readonly error?: string | undefined;
  readonly description?: string | undefined;
  readonly orvaneError?: string | undefined;
}

/** Why a server refuses, from its answer's body: the standard's members, or an object in their place. */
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
