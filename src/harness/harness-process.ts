import type { ChildProcessByStdio } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { descendantProcesses, killProcess, killWindowsProcessTree } from './processes.ts';

export type HarnessProcess = ChildProcessByStdio<Writable, Readable, Readable>;

export interface RunningHarness {
  readonly process: HarnessProcess;
  /** Settles when the process is gone and its last line is logged. */
  readonly ended: Promise<void>;
}

/** Asks a harness to go, and kills one that does not, with all that it has started. */
export async function stopHarnessProcess(
  { process: harness, ended }: RunningHarness,
  limits: { readonly terminateTimeoutMs: number; readonly killTimeoutMs: number },
): Promise<void> {
  const endsWithin = (limit: number) =>
    Promise.race([ended.then(() => true), delay(limit, false, { ref: false })]);
  const { terminateTimeoutMs, killTimeoutMs } = limits;
  if (process.platform !== 'win32') {
    harness.kill('SIGTERM');
    if (await endsWithin(terminateTimeoutMs)) return;
  } else if (harness.pid !== undefined && harness.exitCode === null) {
    // Nobody can be asked to go there.
    const killed = killWindowsProcessTree(harness.pid).then(() => endsWithin(killTimeoutMs));
    if (await killed.catch(() => false)) return;
  }
  // Found before it is gone, and ended for it: it gets no chance to do so itself.
  const programs = await descendantProcesses(harness.pid);
  harness.kill('SIGKILL');
  for (const { id } of programs) killProcess(id);
  await endsWithin(killTimeoutMs);
}
