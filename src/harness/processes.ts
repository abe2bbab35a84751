import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';

/** A running process, as the system reports it. */
export interface ProcessInfo {
  readonly id: number;
  /** The process that started it. It may have exited, and another process may have its id now. */
  readonly parent: number;
  /** Start time as sortable text. Ids are reused, but never with the same start time. */
  readonly started: string;
}

const TOOL_TIMEOUT_MS = 5_000;

const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object ' +
  `{ "$($_.ProcessId) $($_.ParentProcessId) $($_.CreationDate.ToUniversalTime().ToString('o'))" }`;

const LIST_BY_PLATFORM: Readonly<
  Partial<Record<NodeJS.Platform, () => Promise<readonly ProcessInfo[]>>>
> = {
  linux: listLinuxProcesses,
  async darwin() {
    const processes = await listWithTool('ps', ['-axo', 'pid=,ppid=,lstart=']);
    return processes.map((info) => ({
      ...info,
      started: new Date(`${info.started} UTC`).toISOString(),
    }));
  },
  win32: () =>
    listWithTool('powershell', [
      '-NoLogo',
      '-NoProfile',
      '-NonInteractive',
      '-Command',
      WINDOWS_LIST,
    ]),
};

/** Rejects if the system does not respond. */
export function listProcesses(
  platform: NodeJS.Platform = process.platform,
): Promise<readonly ProcessInfo[]> {
  return LIST_BY_PLATFORM[platform]?.() ?? Promise.resolve([]);
}

/** Returns the process with this id and all its descendants. */
export function processTree(id: number, processes: readonly ProcessInfo[]): readonly ProcessInfo[] {
  const tree = processes.filter((info) => info.id === id);
  for (const { id: parent, started } of tree) {
    const children = processes.filter((info) => info.parent === parent);
    tree.push(...children.filter((child) => child.started >= started && !tree.includes(child)));
  }
  return tree;
}

/** Returns all descendants of the process. The result is empty if the system does not respond. */
export async function descendantProcesses(id: number | undefined): Promise<readonly ProcessInfo[]> {
  if (id === undefined) return [];
  return processTree(id, await listProcesses().catch(() => [])).slice(1);
}

/**
 * Kills a process with all its descendants. Only for Windows, where listing processes takes
 * seconds.
 */
export async function killWindowsProcessTree(id: number): Promise<void> {
  const options = { timeout: TOOL_TIMEOUT_MS, windowsHide: true };
  await promisify(execFile)('taskkill', ['/PID', String(id), '/T', '/F'], options);
}

/** Kills a process. Does nothing if it has already exited. */
export function killProcess(id: number): void {
  try {
    process.kill(id, 'SIGKILL');
  } catch {
    // The process has already exited.
  }
}

async function listLinuxProcesses(): Promise<readonly ProcessInfo[]> {
  // Start times count from the start of the computer, so they are only unique together with its
  // boot id.
  const bootId = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  return ids.flatMap((id) => {
    const status = readStatus(id);
    // The process name is in parentheses and can contain any character.
    const [state, parent, ...others] = status.slice(status.lastIndexOf(')') + 2).split(' ');
    // A process that has exited keeps its id until its parent has read the exit code.
    if (!state || state === 'Z') return [];
    const started = `${bootId} ${others[17]?.padStart(20, '0')}`;
    return [{ id: Number(id), parent: Number(parent), started }];
  });
}

/** Returns an empty text if the process has just exited. */
function readStatus(id: string): string {
  try {
    return readFileSync(`/proc/${id}/stat`, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Runs a tool that prints one line for each process: its id, its parent's id and its start time.
 */
async function listWithTool(
  tool: string,
  args: readonly string[],
): Promise<readonly ProcessInfo[]> {
  const { stdout } = await promisify(execFile)(tool, args, {
    env: { ...process.env, LC_ALL: 'C', TZ: 'UTC' },
    timeout: TOOL_TIMEOUT_MS,
    windowsHide: true,
  });
  return stdout.split('\n').flatMap((line) => {
    const [, id, parent, started] = /^\s*(\d+)\s+(\d+)\s+(\S.*?)\s*$/.exec(line) ?? [];
    return started ? [{ id: Number(id), parent: Number(parent), started }] : [];
  });
}
