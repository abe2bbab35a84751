import type { Protocol } from 'devtools-protocol';
import type { ProcessLoss } from '../../platform.ts';
import type { BrowserSystem } from './browser-systems.ts';

/**
 * Crashes of the graphics and the network process are only reported in the browser's error output.
 */
const GRAPHICS_LOSS =
  /\bgpu_process_host\.cc\S+ GPU process exited unexpectedly: exit_code=(-?\d+)$/;
const NETWORK_LOSS = /\bnetwork_service_instance_impl\.cc\S+ Network service crashed\b/;

export function parseGraphicsLoss(line: string, system: BrowserSystem): ProcessLoss | undefined {
  const status = GRAPHICS_LOSS.exec(line)?.[1];
  if (status === undefined) return undefined;
  const exitCode = system.exitCodeOf(Number(status));
  return { reason: system.killCodes.includes(exitCode) ? 'killed' : 'crashed', exitCode };
}

export function isNetworkLoss(line: string): boolean {
  return NETWORK_LOSS.test(line);
}

export function describePageLoss(
  { status, errorCode }: Protocol.Target.TargetCrashedEvent,
  system: BrowserSystem,
): ProcessLoss {
  return {
    reason: status === 'normal' ? 'clean-exit' : status,
    exitCode: system.exitCodeOf(errorCode),
  };
}

/** Returns the signal in the low bits of the status that Linux and macOS give, or the exit code. */
export function posixExitCode(status: number): number {
  return status & 0x7f || status >> 8;
}
