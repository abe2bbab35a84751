import type { ControllerConnectResult } from '../mcp/controller.ts';
import { CONNECT_FAILURES } from '../mcp/texts.ts';
import { UNSUPPORTED_CLIENT_REGISTRATION } from '../oauth/client-identity.ts';
import type { ConnectFailure } from '../page-api.ts';

/** Failures by error code. All other codes are shown as "failed". */
const FAILURES_BY_CODE: ReadonlyMap<string, ConnectFailure> = new Map([
  [CONNECT_FAILURES.notGranted.code, 'not_granted'],
  [CONNECT_FAILURES.unsupportedProtocol.code, 'unsupported_protocol'],
  [CONNECT_FAILURES.timeout.code, 'connect_timeout'],
  [UNSUPPORTED_CLIENT_REGISTRATION, 'unsupported_client_registration'],
]);

export function connectResultFailureOf(
  result: ControllerConnectResult,
): ConnectFailure | undefined {
  switch (result.kind) {
    case 'connected':
      return undefined;
    case 'timeout':
      return 'authorization_timeout';
    case 'failed':
      return FAILURES_BY_CODE.get(result.code) ?? 'failed';
    default:
      return result.kind;
  }
}
