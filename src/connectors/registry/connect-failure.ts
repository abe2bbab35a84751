import type { ConnectFailure } from '../channels.ts';
import type { ControllerConnectResult } from '../mcp/controller.ts';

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
