import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';

/** A running program, as its system tells of it. */
export interface ProcessInfo {
  readonly id: number;
  /** Who started it. That program may be gone, and its number another's by now. */
  readonly parent: number;
  /** The moment of its start, which sorts as text. A number is used again, but not with the same start. */
  readonly started: string;
}

const TOOL_LIMIT_MS = 5_000;

const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object ' +
  `{ "$($_.ProcessId) $($_.ParentProcessId) $($_.CreationDate.ToUniversalTime().ToString('o'))" }`;

const LISTS: Readonly<Partial<Record<NodeJS.Platform, () => Promise<readonly ProcessInfo[]>>>> = {
  linux: readProcessFiles,
  async darwin() {
    const programs = await askTool('ps', ['-axo', 'pid=,ppid=,lstart=']);
    return programs.map((program) => ({
      ...program,
      started: new Date(`${program.started} UTC`).toISOString(),
    }));
  },
  win32: () =>
    askTool('powershell', ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', WINDOWS_LIST]),
};

/** Rejects when the system does not answer. */
export function listProcesses(
  system: NodeJS.Platform = process.platform,
): Promise<readonly ProcessInfo[]> {
  return LISTS[system]?.() ?? Promise.resolve([]);
}

/** The program of that number, what it has started, what that has started, and so on. */
export function processTree(id: number, programs: readonly ProcessInfo[]): readonly ProcessInfo[] {
  const family = programs.filter((program) => program.id === id);
  for (const { id: parent, started } of family) {
    const children = programs.filter((program) => program.parent === parent);
    family.push(...children.filter((child) => child.started >= started && !family.includes(child)));
  }
  return family;
}

/** Empty also when the system does not answer. */
export async function descendantProcesses(id: number | undefined): Promise<readonly ProcessInfo[]> {
  if (id === undefined) return [];
  return processTree(id, await listProcesses().catch(() => [])).slice(1);
}

/** On Windows alone, where the list of programs takes seconds: ends one with all that it has started. */
export async function killWindowsProcessTree(id: number): Promise<void> {
  const options = { timeout: TOOL_LIMIT_MS, windowsHide: true };
  await promisify(execFile)('taskkill', ['/PID', String(id), '/T', '/F'], options);
}

/** Hard. One that has ended meanwhile is no failure. */
export function killProcess(id: number): void {
  try {
    process.kill(id, 'SIGKILL');
  } catch {
    // Gone.
  }
}

async function readProcessFiles(): Promise<readonly ProcessInfo[]> {
  // Starts are counted from the computer's own.
  const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  return ids.flatMap((id) => {
    const status = readStatus(id);
    // The name stands in brackets, and may hold anything.
    const [state, parent, ...others] = status.slice(status.lastIndexOf(')') + 2).split(' ');
    // An ended one keeps its number until its parent has asked how it went.
    if (!state || state === 'Z') return [];
    const started = `${boot} ${others[17]?.padStart(20, '0')}`;
    return [{ id: Number(id), parent: Number(parent), started }];
  });
}

/** Empty for one that ended in this very moment. */
function readStatus(id: string): string {
  try {
    return readFileSync(`/proc/${id}/stat`, 'utf8');
  } catch {
    return '';
  }
}

/** The tool prints a line for each program: its number, its parent's, its start. */
async function askTool(tool: string, args: readonly string[]): Promise<readonly ProcessInfo[]> {
  const { stdout } = await promisify(execFile)(tool, args, {
    env: { ...process.env, LC_ALL: 'C', TZ: 'UTC' },
    timeout: TOOL_LIMIT_MS,
    windowsHide: true,
  });
  return stdout.split('\n').flatMap((line) => {
    const [, id, parent, started] = /^\s*(\d+)\s+(\d+)\s+(\S.*?)\s*$/.exec(line) ?? [];
    return started ? [{ id: Number(id), parent: Number(parent), started }] : [];
  });
}
