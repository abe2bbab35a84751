import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { readJsonObject, writeJsonAtomic } from '../common/atomic-files.ts';
import { isProcessAlive } from '../common/process.ts';
import { killProcess, listProcesses, type ProcessInfo, processTree } from './processes.ts';

const POLL_INTERVAL_MS = 100;
/** How long a killed process may take to disappear. */
const KILL_TIMEOUT_MS = 2_000;

/** Saves which process is the harness, so that the next start can find it if this app is killed. */
export async function recordHarnessProcess(home: string, id: number): Promise<void> {
  const harness = (await listProcesses()).find((program) => program.id === id);
  if (harness) writeJsonAtomic(recordPath(home), { id, started: harness.started });
}

/**
 * Waits until a harness whose app was killed has exited. It exits by itself when the pipe to its
 * app breaks. After the timeout, it is killed with every process that it has started. Returns
 * whether there was one.
 */
export async function endOrphanedHarness(home: string, timeoutMs: number): Promise<boolean> {
  const { id, started } = readJsonObject(recordPath(home)) ?? {};
  async function findOrphans(): Promise<readonly ProcessInfo[]> {
    if (typeof id !== 'number' || !isProcessAlive(id)) return [];
    const orphans = processTree(id, await listProcesses());
    return orphans[0]?.started === started ? orphans : [];
  }

  const startedAt = performance.now();
  const elapsed = () => performance.now() - startedAt;
  let orphans = await findOrphans();
  const found = orphans.length > 0;
  while (orphans.length > 0 && elapsed() < timeoutMs + KILL_TIMEOUT_MS) {
    if (elapsed() > timeoutMs) for (const program of orphans) killProcess(program.id);
    await delay(POLL_INTERVAL_MS);
    orphans = await findOrphans();
  }
  return found;
}

function recordPath(home: string): string {
  return join(home, '.desktop-harness-process.json');
}
