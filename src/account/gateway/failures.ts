import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { fillIn, type Language } from '../../common/language.ts';
import { sendResponse } from '../../common/loopback-server.ts';
import { isOneOf, isRecord, parseJsonObject } from '../../common/records.ts';
import { BROKER_COPY, GATEWAY_COPY } from './texts.ts';

export type BrokerErrorCode = keyof typeof BROKER_COPY;

const BROKER_ERROR_STATUS: Readonly<Record<BrokerErrorCode, number>> = {
  gateway_unreachable: 502,
  broker_not_running: 503,
  not_signed_in: 401,
  invalid_broker_token: 401,
  forbidden_address: 403,
  unknown_route: 404,
  request_too_large: 413,
  internal_error: 500,
};

const PROVIDER_FAILURE_CODES = [
  'upstream_unavailable',
  'upstream_error',
  'upstream_invalid_response',
  'upstream_stream_interrupted',
] as const;
/** The model provider refused the credentials of the platform, not those of the user. */
const UPSTREAM_KEY_REJECTED_CODE = 'upstream_key_rejected';
const GATEWAY_REFUSAL_CODES = [
  'policy_snapshot_unavailable',
  'policy_snapshot_expired',
  'auth_service_unavailable',
] as const;

/**
 * Sends an error of the relay itself. `detail` replaces the placeholder in the text, if there is
 * one.
 */
export function sendBrokerError(
  response: ServerResponse,
  code: BrokerErrorCode,
  locale: Language,
  detail = '',
): void {
  const text = BROKER_COPY[code][locale].replace(/\{\w+\}/, () => detail);
  sendErrorMessage(response, BROKER_ERROR_STATUS[code], code, text);
}

/** Sends a text for the user, with a code for the program that shows it. */
export function sendErrorMessage(
  response: ServerResponse,
  status: number,
  code: string,
  text: string,
  headers: OutgoingHttpHeaders = {},
): void {
  const type = { 'content-type': 'text/plain; charset=utf-8', 'x-zavro-error-code': code };
  sendResponse(response, status, { ...headers, ...type }, text);
}

export function isRewordCandidate(status: number): boolean {
  return [429, 502, 503, 504].includes(status);
}

/**
 * Returns a text for the user. Returns undefined if the gateway's own response explains the error
 * better.
 */
export function gatewayFailureSentence(
  status: number,
  code: string | undefined,
  locale: Language,
): string | undefined {
  const meaning = meaningOf(status, code);
  return meaning && fillIn(GATEWAY_COPY[meaning][locale], { code: code ?? `HTTP ${status}` });
}

function meaningOf(
  status: number,
  code: string | undefined,
): keyof typeof GATEWAY_COPY | undefined {
  if (status === 429) return code === 'rate_limit_exceeded' ? 'rateLimited' : undefined;
  if (code === UPSTREAM_KEY_REJECTED_CODE) return 'keyRejected';
  if (isOneOf(PROVIDER_FAILURE_CODES, code)) return 'provider';
  return isOneOf(GATEWAY_REFUSAL_CODES, code) ? 'gateway' : 'unknown';
}

/** Returns the error code in the gateway's response, or undefined if there is none. */
export function gatewayErrorCode(body: string): string | undefined {
  const error = parseJsonObject(body)?.error;
  const code = isRecord(error) ? error.code : undefined;
  return typeof code === 'string' && /^[a-z0-9_]{1,64}$/.test(code) ? code : undefined;
}
