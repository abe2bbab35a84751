import { isOneOf, isRecord } from '../../common/records.ts';
import { externalText } from '../external-text.ts';
import { isSuccess, type McpFetchOutcome } from './exchange.ts';
import { isJsonRpcMessage } from './json-rpc.ts';

/** Session with an MCP server after "initialize". */
export interface McpSession {
  /** Undefined if the server uses no session ids. */
  readonly id?: string | undefined;
  readonly protocolVersion: string;
}

/** How a server responds to "initialize" without a token. */
export type ProbeOutcome =
  /** The server needs no token, and has opened a session. */
  | { readonly kind: 'anonymous'; readonly session: McpSession }
  /** `resourceMetadataUrl` is where the protected-resource metadata is, if the server says so. */
  | { readonly kind: 'auth_required'; readonly resourceMetadataUrl?: string | undefined }
  | { readonly kind: 'unsupported_protocol'; readonly reason: string }
  | { readonly kind: 'unavailable'; readonly message: string }
  | { readonly kind: 'timeout' };

const REQUESTED_PROTOCOL_VERSION = '2025-11-25';
const SUPPORTED_PROTOCOL_VERSIONS = [REQUESTED_PROTOCOL_VERSION, '2025-06-18', '2025-03-26'];
const CLIENT_VERSION = '0.1.0';

export function initializeParams(clientName: string) {
  return {
    protocolVersion: REQUESTED_PROTOCOL_VERSION,
    capabilities: {},
    clientInfo: { name: clientName, version: CLIENT_VERSION },
  };
}

/** Returns the version in the result of "initialize". Undefined if the app does not support it. */
export function negotiatedProtocolVersion(result: unknown): string | undefined {
  const version = isRecord(result) ? result.protocolVersion : undefined;
  return isOneOf(SUPPORTED_PROTOCOL_VERSIONS, version) ? version : undefined;
}

/** JSON-RPC error code of servers that support only versions without "initialize". */
const UNSUPPORTED_VERSION = -32022;

/** Status codes for a POST to a server with the old HTTP+SSE transport, which begins with a GET. */
const OLD_TRANSPORT_STATUSES = [400, 404, 405];

export function classifyInitializeProbe(outcome: McpFetchOutcome): ProbeOutcome {
  const unavailable = (message: string): ProbeOutcome => ({ kind: 'unavailable', message });
  const unsupported = (reason: string): ProbeOutcome => ({ kind: 'unsupported_protocol', reason });
  if (outcome.kind === 'timeout') return outcome;
  if (outcome.kind === 'network-error') {
    return unavailable(`Could not reach the MCP server: ${outcome.message}`);
  }

  const { status, message = null, sessionId, wwwAuthenticate } = outcome;
  if (status === 401) {
    const resourceMetadataUrl = resourceMetadataFromChallenge(wwwAuthenticate);
    return { kind: 'auth_required', resourceMetadataUrl };
  }
  if (OLD_TRANSPORT_STATUSES.includes(status) && !isJsonRpcMessage(message)) {
    return unsupported(
      `initialize answered ${status} without a JSON-RPC body (legacy HTTP+SSE server?)`,
    );
  }
  const { error, result } = message ?? {};
  if (isRecord(error) && error.code === UNSUPPORTED_VERSION) {
    return unsupported('server speaks newer protocol versions alone');
  }
  if (!isSuccess(status)) return unavailable(`MCP server answered ${status}`);
  if (!message) return unavailable('MCP server returned a non-JSON 2xx body');
  if (isRecord(error)) {
    const reason = externalText(error.message) ?? 'MCP server reported an error';
    return unavailable(`initialize failed: ${reason}`);
  }
  const protocolVersion = negotiatedProtocolVersion(result);
  if (protocolVersion) return { kind: 'anonymous', session: { id: sessionId, protocolVersion } };
  const offered = isRecord(result) ? externalText(result.protocolVersion) : undefined;
  return unsupported(`server negotiated protocol version ${offered ?? 'none'}`);
}

/** Returns the http(s) URL in the `www-authenticate` header of a 401, if there is one. */
export function resourceMetadataFromChallenge(challenge = ''): string | undefined {
  const parameter = /(?:^|[\s,])resource_metadata\s*=\s*(?:"([^"]*)"|([^\s,]+))/i.exec(challenge);
  const url = URL.parse(parameter?.[1] ?? parameter?.[2] ?? '');
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : undefined;
}
