import { setTimeout as wait } from 'node:timers/promises';
import type { SendHttpRequest } from '../../common/http-request.ts';
import type { Log } from '../../common/log.ts';
import { isRecord, isText } from '../../common/records.ts';
import {
  boundedMcpFetch,
  CONNECT_PHASE_TIMEOUT_MS,
  isSuccess,
  type McpFetchOutcome,
} from './exchange.ts';
import {
  classifyInitializeProbe,
  initializeParams,
  type McpSession,
  negotiatedProtocolVersion,
  type ProbeOutcome,
  resourceMetadataFromChallenge,
} from './initialize.ts';
import { isResponseTo } from './json-rpc.ts';
import { UNSUPPORTED_PROTOCOL_MESSAGE } from './texts.ts';

/**
 * Sends requests to one MCP server, in one session. Opens no stream for the server's own messages.
 * Returns every failure as an outcome, and never rejects.
 */
export interface McpClient {
  /**
   * Sends "initialize" without a token, to find out whether the server needs one. This client then
   * uses the new session only after `adoptSession`.
   */
  probeUpstream(): Promise<ProbeOutcome>;
  /**
   * Sends a request in the session. Opens one if there is none, or if the server has forgotten it.
   * The signal cancels the request, also at the server.
   */
  sessionCall(
    method: string,
    params: Readonly<Record<string, unknown>>,
    accessToken: string | undefined,
    signal?: AbortSignal,
  ): Promise<RpcOutcome>;
  /** Uses the session that `probeUpstream` has opened. */
  adoptSession(session: McpSession): void;
  /** Forgets the session, so that the next call opens a new one. */
  dropSession(): void;
}

export type RpcOutcome =
  /** `result` is undefined if the response has neither a result nor an error. */
  | {
      readonly kind: 'ok';
      readonly result?: unknown;
      readonly sessionId?: string | undefined;
    }
  /** `resourceMetadataUrl` is where the protected-resource metadata is, if the server says so. */
  | { readonly kind: 'unauthorized'; readonly resourceMetadataUrl?: string | undefined }
  /** The server refuses this request. */
  | { readonly kind: 'rpc_error'; readonly message: string }
  /** The caller's signal has aborted. */
  | { readonly kind: 'cancelled'; readonly message: string }
  | FailedExchange;

type FailedExchange = Unconfirmed &
  (
    | { readonly kind: 'timeout'; readonly notConnected: boolean }
    | { readonly kind: 'network_error'; readonly notConnected: boolean }
    /** `status` is undefined if the response is a success, but its body is not JSON. */
    | { readonly kind: 'http_error'; readonly status?: number }
  );

/** Why a request has no usable response. */
export interface Unconfirmed {
  readonly message: string;
  /** True if the server may have performed the request nevertheless. */
  readonly mayHaveTakenEffect?: boolean | undefined;
}

export interface McpClientOptions {
  readonly connectorId: string;
  readonly mcpEndpointUrl: string;
  readonly clientName: string;
  readonly request?: SendHttpRequest | undefined;
  readonly requestTimeoutMs?: number | undefined;
  /** Timeout for "initialize" requests. */
  readonly connectTimeoutMs?: number | undefined;
  readonly log: Log;
}

const DEFAULT_MCP_REQUEST_TIMEOUT_MS = 60_000;
const INITIALIZED_TIMEOUT_MS = 1000;

/**
 * Status codes for an unknown session. The protocol asks for 404, but many servers send 400 after a
 * restart. They have not performed the request, so it can be sent again.
 */
const UNKNOWN_SESSION_STATUSES = [404, 400];

/** Status codes that refuse a single request, and don't mean that the server is unavailable. */
export const REQUEST_REFUSALS: readonly (number | undefined)[] = [400, 403, 429];

/**
 * Size limit for a list of tools. The agent could not use a longer one, and the connectors page
 * would freeze. Other responses may be larger, because the result of a call can be an image.
 */
export const MAX_TOOL_LIST_BYTES = 2 * 1024 * 1024;

const CANCELLED = { kind: 'cancelled', message: 'The call was cancelled.' } as const;

type Opening =
  | { readonly kind: 'ready'; readonly session: McpSession }
  | Exclude<RpcOutcome, { readonly kind: 'ok' }>;

export function createMcpClient(options: McpClientOptions): McpClient {
  const {
    connectorId,
    mcpEndpointUrl,
    clientName,
    request,
    requestTimeoutMs = DEFAULT_MCP_REQUEST_TIMEOUT_MS,
    connectTimeoutMs = CONNECT_PHASE_TIMEOUT_MS,
    log,
  } = options;
  let lastId = 0;
  let session: McpSession | undefined;
  let opening: Promise<Opening> | undefined;

  function send(message: Message, sendOptions: SendOptions): Promise<McpFetchOutcome> {
    const { id: rpcId, method } = message;
    return boundedMcpFetch({
      request,
      url: mcpEndpointUrl,
      method: 'POST',
      headers: requestHeaders(sendOptions),
      body: JSON.stringify({ jsonrpc: '2.0', ...message }),
      redirects: 'same-origin',
      maxBytes: method === 'tools/list' ? MAX_TOOL_LIST_BYTES : undefined,
      timeoutMs: sendOptions.timeoutMs ?? requestTimeoutMs,
      signal: sendOptions.signal,
      rpcId,
      diagnostics: { log, operation: sendOptions.operation ?? method, connectorId },
    });
  }

  async function postJsonRpc(
    method: string,
    params: Readonly<Record<string, unknown>>,
    sendOptions: SendOptions,
  ): Promise<RpcOutcome> {
    lastId += 1;
    const id = lastId;
    const outcome = await send({ id, method, params }, sendOptions);
    if (outcome.kind === 'answered') return readResponse(outcome, id);
    if (sendOptions.signal?.aborted) {
      cancelAtServer(id, 'The caller has cancelled the request', sendOptions);
      return CANCELLED;
    }
    const { notConnected } = outcome;
    if (outcome.kind === 'timeout') {
      const { timeoutMs = requestTimeoutMs } = sendOptions;
      const message = `Timed out after ${timeoutMs} ms calling the upstream MCP server (${method})`;
      if (!notConnected) cancelAtServer(id, 'Request timed out', sendOptions);
      return { kind: 'timeout', message, notConnected };
    }
    const message = `Could not reach the upstream MCP server: ${outcome.message}`;
    return { kind: 'network_error', message, notConnected };
  }

  /** Servers go on with a request after its connection has closed, unless they are told. */
  function cancelAtServer(requestId: number, reason: string, sendOptions: SendOptions): void {
    const { accessToken, session } = sendOptions;
    // The protocol forbids it for "initialize", which has no session yet.
    if (!session) return;
    const params = { requestId, reason };
    void send({ method: 'notifications/cancelled', params }, { accessToken, session });
  }

  async function callInSession(
    opened: McpSession,
    ...[method, params, accessToken, signal]: Parameters<McpClient['sessionCall']>
  ): Promise<RpcOutcome> {
    if (signal?.aborted) return CANCELLED;
    const sendOptions = { accessToken, session: opened, signal };
    const outcome = await postJsonRpc(method, params, sendOptions);
    return mayHaveTakenEffect(outcome) ? { ...outcome, mayHaveTakenEffect: true } : outcome;
  }

  async function openSession(accessToken: string | undefined): Promise<Opening> {
    const params = initializeParams(clientName);
    const sendOptions = { accessToken, timeoutMs: connectTimeoutMs };
    const outcome = await postJsonRpc('initialize', params, sendOptions);
    if (outcome.kind !== 'ok') return outcome;
    const protocolVersion = negotiatedProtocolVersion(outcome.result);
    if (!protocolVersion) return { kind: 'http_error', message: UNSUPPORTED_PROTOCOL_MESSAGE };
    return sendInitialized({ id: outcome.sessionId, protocolVersion }, accessToken);
  }

  /**
   * Tells the server that the session is ready. Waits for the response, because some servers refuse
   * requests that arrive earlier, but only for a moment, because others never respond.
   */
  async function sendInitialized(opened: McpSession, accessToken?: string): Promise<Opening> {
    const notification = { method: 'notifications/initialized' };
    await Promise.race([
      send(notification, { accessToken, session: opened }),
      wait(INITIALIZED_TIMEOUT_MS, undefined, { ref: false }),
    ]);
    return { kind: 'ready', session: opened };
  }

  /** Opens a session unless there is one. Concurrent callers share the new one. */
  async function ensureSession(accessToken: string | undefined): Promise<Opening> {
    if (session) return { kind: 'ready', session };
    return opening ?? shareOpening(openSession(accessToken));
  }

  async function shareOpening(attempt: Promise<Opening>): Promise<Opening> {
    session = undefined;
    opening = attempt;
    const opened = await attempt;
    // If the session was dropped in the meantime, only the callers that wait for it may use it.
    if (opening === attempt) {
      session = opened.kind === 'ready' ? opened.session : undefined;
      opening = undefined;
    }
    return opened;
  }

  function dropSession(): void {
    session = undefined;
    opening = undefined;
  }

  return Object.freeze<McpClient>({
    async probeUpstream() {
      lastId += 1;
      const message = { id: lastId, method: 'initialize', params: initializeParams(clientName) };
      const sendOptions = { operation: 'connect-probe', timeoutMs: connectTimeoutMs };
      const probe = classifyInitializeProbe(await send(message, sendOptions));
      log(`connect: probe answered ${probe.kind}${detailOf(probe)}`);
      return probe;
    },
    async sessionCall(...call) {
      const [method, , accessToken] = call;
      const first = await ensureSession(accessToken);
      if (first.kind !== 'ready') return first;
      const outcome = await callInSession(first.session, ...call);
      const status = outcome.kind === 'http_error' ? outcome.status : undefined;
      const isUnknownSession = status !== undefined && UNKNOWN_SESSION_STATUSES.includes(status);
      if (!isUnknownSession || first.session.id === undefined) return outcome;
      log(
        `upstream: ${status} for the current session — initializing a new one and retrying ${method} once`,
      );
      if (session === first.session) dropSession();
      const second = await ensureSession(accessToken);
      if (second.kind !== 'ready') return second;
      return callInSession(second.session, ...call);
    },
    adoptSession: (opened) => void shareOpening(sendInitialized(opened)),
    dropSession,
  });
}

interface Message {
  /** Undefined for a notification. */
  readonly id?: number;
  readonly method: string;
  readonly params?: Readonly<Record<string, unknown>>;
}

interface SendOptions {
  readonly accessToken?: string | undefined;
  /** Undefined for "initialize". */
  readonly session?: McpSession;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal | undefined;
  /** Name of the request in the log. Default: the method. */
  readonly operation?: string;
}

function requestHeaders({ accessToken, session }: SendOptions) {
  return {
    'content-type': 'application/json',
    // Servers may refuse a client that does not accept both types.
    accept: 'application/json, text/event-stream',
    ...(accessToken !== undefined && { authorization: `Bearer ${accessToken}` }),
    ...(session && { 'mcp-protocol-version': session.protocolVersion }),
    ...(session?.id !== undefined && { 'mcp-session-id': session.id }),
  };
}

function readResponse(
  response: Extract<McpFetchOutcome, { readonly kind: 'answered' }>,
  id: number,
): RpcOutcome {
  const { status, message = null, sessionId, wwwAuthenticate } = response;
  if (status === 401) {
    const resourceMetadataUrl = resourceMetadataFromChallenge(wwwAuthenticate);
    return { kind: 'unauthorized', resourceMetadataUrl };
  }
  const rpcError = readError(message?.error);
  if (!isSuccess(status)) {
    // An error about an unknown session lacks the request's id.
    const isForRequest = REQUEST_REFUSALS.includes(status) && isResponseTo(message, id);
    if (rpcError && isForRequest) return rpcError;
    return { kind: 'http_error', status, message: `Upstream answered ${status}` };
  }
  if (!message) return { kind: 'http_error', message: 'Upstream returned a non-JSON 2xx body' };
  return rpcError ?? { kind: 'ok', result: message.result, sessionId };
}

function mayHaveTakenEffect(outcome: RpcOutcome): outcome is FailedExchange {
  switch (outcome.kind) {
    case 'timeout':
    case 'network_error':
      return !outcome.notConnected;
    case 'http_error':
      // A 503 comes from a server that takes no requests for now.
      return outcome.status === undefined || (outcome.status >= 500 && outcome.status !== 503);
    default:
      return false;
  }
}

function readError(error: unknown): RpcOutcome | undefined {
  if (!isRecord(error)) return undefined;
  const message = isText(error.message) ? error.message : 'Upstream reported an error';
  return { kind: 'rpc_error', message };
}

function detailOf(probe: ProbeOutcome): string {
  if (probe.kind === 'unsupported_protocol') return ` (${probe.reason})`;
  return probe.kind === 'unavailable' ? ` (${probe.message})` : '';
}
