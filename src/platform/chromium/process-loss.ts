import type { Protocol } from 'devtools-protocol';
import type { ProcessLoss } from '../platform.ts';

/** Only the browser's error output tells of its graphics process, and of the one that speaks to servers. */
const GRAPHICS_LOSS =
  /\bgpu_process_host\.cc\S+ GPU process exited unexpectedly: exit_code=(-?\d+)$/;
const NETWORK_LOSS = /\bnetwork_service_instance_impl\.cc\S+ Network service crashed\b/;
/** Interrupted, killed and asked to end; on Windows, ended by another program. */
const KILLED = process.platform === 'win32' ? [1] : [2, 9, 15];

export function parseGraphicsLoss(line: string): ProcessLoss | undefined {
  const status = GRAPHICS_LOSS.exec(line)?.[1];
  if (status === undefined) return undefined;
  const exitCode = exitCodeOf(Number(status));
  return { reason: KILLED.includes(exitCode) ? 'killed' : 'crashed', exitCode };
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

/** Outside Windows the browser passes on what the system says: a signal in the low bits, or a code. */
function exitCodeOf(status: number): number {
  if (process.platform === 'win32') return status;
  return status & 0x7f || status >> 8;
}
