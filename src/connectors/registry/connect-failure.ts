import type { ControllerConnectResult } from '../mcp/controller.ts';

/** Why the person's last attempt to connect has left a connector not connected. */
export type ConnectFailure =
  | 'denied'
  | 'cancelled'
  | 'authorization_timeout'
  | 'not_granted'
  | 'unsupported_protocol'
  | 'unsupported_client_registration'
  | 'connect_timeout'
  | 'failed';

/** All other codes say no more than that it failed. */
const FAILURES_BY_CODE: ReadonlyMap<string, ConnectFailure> = new Map([
  ['scope_not_granted', 'not_granted'],
  ['unsupported-protocol', 'unsupported_protocol'],
  ['unsupported_client_registration', 'unsupported_client_registration'],
  ['connect-timeout', 'connect_timeout'],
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
