import type { Protocol } from 'devtools-protocol';
import type { ProcessLoss } from '../platform.ts';

/**
 * Crashes of the graphics and the network process are only reported in the browser's error output.
 */
const GRAPHICS_LOSS =
  /\bgpu_process_host\.cc\S+ GPU process exited unexpectedly: exit_code=(-?\d+)$/;
const NETWORK_LOSS = /\bnetwork_service_instance_impl\.cc\S+ Network service crashed\b/;
/**
 * Exit codes of a process that another program ended: SIGINT, SIGKILL and SIGTERM. Windows has one
 * code.
 */
const KILL_CODES = process.platform === 'win32' ? [1] : [2, 9, 15];

export function parseGraphicsLoss(line: string): ProcessLoss | undefined {
  const status = GRAPHICS_LOSS.exec(line)?.[1];
  if (status === undefined) return undefined;
  const exitCode = exitCodeOf(Number(status));
  return { reason: KILL_CODES.includes(exitCode) ? 'killed' : 'crashed', exitCode };
}

export function isNetworkLoss(line: string): boolean {
  return NETWORK_LOSS.test(line);
}

export function describePageLoss({
  status,
  errorCode,
}: Protocol.Target.TargetCrashedEvent): ProcessLoss {
  return { reason: status === 'normal' ? 'clean-exit' : status, exitCode: exitCodeOf(errorCode) };
}

/**
 * Returns the signal in the low bits of the system's status, or the exit code. Windows gives the
 * code itself.
 */
function exitCodeOf(status: number): number {
  if (process.platform === 'win32') return status;
  return status & 0x7f || status >> 8;
}
