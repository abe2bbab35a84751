import type { ChildProcessByStdio } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { descendantProcesses, killProcess, killWindowsProcessTree } from './processes.ts';

export type HarnessProcess = ChildProcessByStdio<Writable, Readable, Readable>;

export interface RunningHarness {
  readonly process: HarnessProcess;
  /** Resolves when the process has exited and its last output is in the log. */
  readonly ended: Promise<void>;
}

/** Asks a harness to exit. If it does not, kills it and every process that it has started. */
export async function stopHarnessProcess(
  { process: harness, ended }: RunningHarness,
  timeouts: { readonly terminateTimeoutMs: number; readonly killTimeoutMs: number },
): Promise<void> {
  const exitsWithin = (timeoutMs: number) =>
    Promise.race([ended.then(() => true), delay(timeoutMs, false, { ref: false })]);
  const { terminateTimeoutMs, killTimeoutMs } = timeouts;
  if (process.platform !== 'win32') {
    harness.kill('SIGTERM');
    if (await exitsWithin(terminateTimeoutMs)) return;
  } else if (harness.pid !== undefined && harness.exitCode === null) {
    // Windows has no signal that asks a process to exit.
    const killed = killWindowsProcessTree(harness.pid).then(() => exitsWithin(killTimeoutMs));
    if (await killed.catch(() => false)) return;
  }
  // A killed harness cannot end the processes that it has started. They must be listed while it
  // still runs.
  const descendants = await descendantProcesses(harness.pid);
  harness.kill('SIGKILL');
  for (const { id } of descendants) killProcess(id);
  await exitsWithin(killTimeoutMs);
}
