import { externalText } from '../external-text.ts';
import type { Unconfirmed } from './client.ts';
import type { ControllerConnectResult } from './controller.ts';
import {
  CONNECT_FAILED_TOOL_TEXT,
  GRANT_REVOKED_MESSAGE,
  NEEDS_RECONNECT_MESSAGE,
  NOT_CONNECTED_MESSAGE,
  NOT_GRANTED_MESSAGE,
  REQUEST_TIMEOUT_MESSAGE,
  UNAVAILABLE_MESSAGE,
  UNCONFIRMED_CALL_TEXT,
} from './texts.ts';

/** Result of obtaining an access token. */
export type AccessTokenOutcome =
  /** `accessToken` is undefined if the server needs none. */
  { readonly kind: 'ok'; readonly accessToken?: string } | AccessFailure;

type AccessFailure =
  | { readonly kind: 'not_connected' }
  | ({ readonly kind: 'unavailable' } & Unconfirmed)
  | TerminalOutcome;

/** Refusal that a retry cannot change. The connector's status is already set. */
export interface TerminalOutcome {
  readonly kind: keyof typeof TERMINAL_AUTH_MESSAGES;
}

export type AuthedFailure =
  | AccessFailure
  | { readonly kind: 'rpc_error' | 'cancelled'; readonly message: string }
  | ({ readonly kind: 'timeout' } & Unconfirmed);

export type AuthedOutcome = { readonly kind: 'ok'; readonly result?: unknown } | AuthedFailure;

/** Messages for users who connect, and for the agent when it calls a tool. */
export const TERMINAL_AUTH_MESSAGES = {
  needs_reconnect: NEEDS_RECONNECT_MESSAGE,
  grant_revoked: GRANT_REVOKED_MESSAGE,
  scope_not_granted: NOT_GRANTED_MESSAGE,
  connect_failed: CONNECT_FAILED_TOOL_TEXT,
} as const;

export function isTerminalAuthOutcome(outcome: {
  readonly kind: string;
}): outcome is TerminalOutcome {
  return Object.hasOwn(TERMINAL_AUTH_MESSAGES, outcome.kind);
}

/** Returns the result of a connect that ended with this refusal. */
export function refusedConnectResult({ kind }: TerminalOutcome): ControllerConnectResult {
  return { kind: 'failed', code: kind, message: TERMINAL_AUTH_MESSAGES[kind] };
}

/** Returns a description for the log. */
export function describeAuthedFailure(failure: AuthedFailure): string {
  if (failure.kind === 'not_connected') return 'No stored credentials';
  if (isTerminalAuthOutcome(failure)) return failure.kind;
  return externalText(failure.message) ?? failure.kind;
}

const TOOL_CALL_TEXTS = {
  ...TERMINAL_AUTH_MESSAGES,
  not_connected: NOT_CONNECTED_MESSAGE,
  unavailable: UNAVAILABLE_MESSAGE,
  timeout: REQUEST_TIMEOUT_MESSAGE,
} as const;

/** Returns what the agent is told about a failed call: the server's own message, if it has one. */
export function toolCallText(failure: AuthedFailure): string {
  if ('mayHaveTakenEffect' in failure && failure.mayHaveTakenEffect) return UNCONFIRMED_CALL_TEXT;
  return failure.kind === 'rpc_error' || failure.kind === 'cancelled'
    ? failure.message
    : TOOL_CALL_TEXTS[failure.kind];
}
