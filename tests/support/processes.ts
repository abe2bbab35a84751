import { readdirSync, readFileSync } from 'node:fs';

export interface RunningProcess {
  readonly id: number;
  readonly commandLine: string;
}

/** Process of the browser that ends by itself, a moment after the browser. */
const CRASH_REPORTER = 'crashpad_handler';

/**
 * Returns the processes whose command line or environment contains the path of this folder. Returns
 * an empty list on other systems than Linux.
 */
export function processesOf(folder: string): readonly RunningProcess[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc')
    .map(Number)
    .filter((id) => id > 0 && id !== process.pid)
    .map((id) => ({ id, commandLine: read(id, 'cmdline'), environment: read(id, 'environ') }))
    .filter(({ commandLine, environment }) => `${commandLine} ${environment}`.includes(folder))
    .filter(({ commandLine }) => !commandLine.includes(CRASH_REPORTER));
}

/** Returns false without an ID, because such a process did not start. */
export function isRunning(id: number | undefined): boolean {
  try {
    return id !== undefined && process.kill(id, 0);
  } catch {
    return false;
  }
}

export function endProcessesOf(folder: string): void {
  for (const { id } of processesOf(folder)) {
    try {
      process.kill(id, 'SIGKILL');
    } catch {
      // The process has ended meanwhile.
    }
  }
}

/** Returns "" for a process that has ended meanwhile or belongs to another user. */
function read(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}
