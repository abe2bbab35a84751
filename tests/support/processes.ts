import { readdirSync, readFileSync } from 'node:fs';

export interface RunningProcess {
  readonly id: number;
  readonly commandLine: string;
}

/** The browser's. It ends by itself, a moment after the browser. */
const CRASH_REPORTER = 'crashpad_handler';

/** The processes that name this folder in their command line or environment. Linux tells; others none. */
export function processesOf(folder: string): readonly RunningProcess[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc')
    .map(Number)
    .filter((id) => id > 0 && id !== process.pid)
    .map((id) => ({ id, commandLine: read(id, 'cmdline'), environment: read(id, 'environ') }))
    .filter(({ commandLine, environment }) => `${commandLine} ${environment}`.includes(folder))
    .filter(({ commandLine }) => !commandLine.includes(CRASH_REPORTER));
}

/** Never so without an id: such a process did not start. */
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
      // It ended meanwhile.
    }
  }
}

/** Empty for a process that ended meanwhile, or that belongs to somebody else. */
function read(id: number, file: string): string {
  try {
    return readFileSync(`/proc/${id}/${file}`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}
