import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { readJsonObject, writeJsonAtomic } from '../common/atomic-files.ts';
import { isProcessAlive } from '../common/process.ts';
import { killProcess, listProcesses, type ProcessInfo, processTree } from './processes.ts';

const POLL_MS = 100;
/** How long a killed process may take to disappear. */
const KILL_LIMIT_MS = 2_000;

/** Saves which process is the harness, so that the next start can find it if this app is killed. */
export async function recordHarnessProcess(home: string, id: number): Promise<void> {
  const harness = (await listProcesses()).find((program) => program.id === id);
  if (harness) writeJsonAtomic(notePath(home), { id, started: harness.started });
}

/**
 * Waits until a harness whose app was killed has exited. It exits by itself when the pipe to its
 * app breaks. After the timeout, it is killed with every process that it has started. Returns
 * whether there was one.
 */
export async function endOrphanedHarness(home: string, patienceMs: number): Promise<boolean> {
  const { id, started } = readJsonObject(notePath(home)) ?? {};
  async function leftBehind(): Promise<readonly ProcessInfo[]> {
    if (typeof id !== 'number' || !isProcessAlive(id)) return [];
    const family = processTree(id, await listProcesses());
    return family[0]?.started === started ? family : [];
  }

  const began = performance.now();
  const elapsed = () => performance.now() - began;
  let family = await leftBehind();
  const found = family.length > 0;
  while (family.length > 0 && elapsed() < patienceMs + KILL_LIMIT_MS) {
    if (elapsed() > patienceMs) for (const program of family) killProcess(program.id);
    await delay(POLL_MS);
    family = await leftBehind();
  }
  return found;
}

function notePath(home: string): string {
  return join(home, '.desktop-harness-process.json');
}
