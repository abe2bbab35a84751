import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { runPowerShell } from '../../desktop/power-shell.ts';
import type { BrowserSystem } from './browser-systems.ts';
import { lockingProcess } from './profile-lock.ts';

const POLL_MS = 50;
/** A browser whose app was killed usually ends by itself, and first saves what it has in memory. */
const GRACE_PERIOD_MS = 2_000;
/** Timeout for a killed process to disappear. */
const KILL_TIMEOUT_MS = 2_000;
const PS_TIMEOUT_MS = 5_000;

/**
 * Saves the browser's process ID in the profile, so that the next start finds it if this app is
 * killed.
 */
export function recordBrowserProcess(profileDirectory: string, id: number): void {
  try {
    writeFileSync(recordPath(profileDirectory), String(id));
  } catch {
    // The disk is full. Then an orphaned browser is found by its lock alone.
  }
}

/**
 * Ends every browser that still uses the profile, so that the next one does not work on the same
 * files, or hand over to it. Call only while the app holds its instance lock.
 *
 * There are two ways to find such a browser. One that the app started is found by its recorded
 * process ID: if the app was killed during the start, the browser never ends and has no lock. One
 * that was started in another way, such as by a desktop icon, is found only by its lock.
 */
export async function endOtherBrowsers(
  profileDirectory: string,
  system: BrowserSystem,
  gracePeriodMs = GRACE_PERIOD_MS,
): Promise<void> {
  const recorded = readRecord(profileDirectory);
  const locking = lockingProcess(profileDirectory);
  const isForeign = locking !== undefined && locking !== recorded;
  // A foreign browser does not end by itself.
  if (isForeign && (await usesProfile(locking, profileDirectory, system))) {
    endProcess(locking, 'SIGTERM', system);
  }
  await Promise.all(
    [recorded, ...(isForeign ? [locking] : [])].map((id) =>
      untilEnded(id, profileDirectory, system, gracePeriodMs),
    ),
  );
}

/**
 * Ends the browser to which a new one has just handed over. Only Windows needs this, where no lock
 * names it. Takes a second or more there.
 */
export async function endBlockingBrowsers(
  profileDirectory: string,
  executable: string,
  system: BrowserSystem,
): Promise<void> {
  const list = (await system.listProcesses?.(executable).catch(() => '')) ?? '';
  for (const id of findBrowsers(list, profileDirectory)) endProcess(id, 'SIGTERM', system);
}

/**
 * Returns the main processes that use the profile, without their helpers. Each line of the list is
 * a process ID and a command line.
 */
export function findBrowsers(list: string, profileDirectory: string): readonly number[] {
  return list
    .split(/\r?\n/)
    .filter((line) => isOnProfile(line, profileDirectory) && !line.includes('--type='))
    .map((line) => Number.parseInt(line, 10));
}

/** Returns true if the command line names exactly this profile, with or without quotation marks. */
function isOnProfile(commandLine: string, profileDirectory: string): boolean {
  const [, rest] = commandLine.replaceAll('"', '').split(`--user-data-dir=${profileDirectory}`);
  // On Linux, null characters separate the arguments.
  return rest !== undefined && /^(\s|\0|$)/.test(rest);
}

async function untilEnded(
  id: number,
  profileDirectory: string,
  system: BrowserSystem,
  gracePeriodMs: number,
): Promise<void> {
  const startedAt = performance.now();
  const elapsed = () => performance.now() - startedAt;
  while (
    elapsed() < gracePeriodMs + KILL_TIMEOUT_MS &&
    (await usesProfile(id, profileDirectory, system))
  ) {
    if (elapsed() > gracePeriodMs) endProcess(id, 'SIGKILL', system);
    await sleep(POLL_MS);
  }
}

function readRecord(profileDirectory: string): number {
  try {
    return Number.parseInt(readFileSync(recordPath(profileDirectory), 'utf8'), 10) || 0;
  } catch {
    return 0;
  }
}

function recordPath(profileDirectory: string): string {
  return join(profileDirectory, 'orvane-browser-process');
}

/** Checks the command line, because the process ID may belong to another program by now. */
async function usesProfile(
  id: number,
  profileDirectory: string,
  system: BrowserSystem,
): Promise<boolean> {
  if (id <= 0) return false;
  try {
    process.kill(id, 0);
    return isOnProfile(await system.commandLineOf(id), profileDirectory);
  } catch {
    return false;
  }
}

export const linuxCommandLine = (id: number): Promise<string> =>
  readFile(`/proc/${id}/cmdline`, 'utf8');

export const macCommandLine = async (id: number): Promise<string> => {
  const values = ['-ww', '-o', 'command=', '-p', String(id)];
  return (await promisify(execFile)('ps', values, { timeout: PS_TIMEOUT_MS })).stdout;
};

export const windowsCommandLine = (id: number): Promise<string> =>
  runPowerShell(`(Get-CimInstance Win32_Process -Filter "ProcessId=${id}").CommandLine`);

/** Returns a line for each process of this program, with its ID and command line. */
export const listWindowsProcesses = (program: string): Promise<string> =>
  runPowerShell(
    `Get-CimInstance Win32_Process | Where-Object Name -eq $env:PROGRAM |
      ForEach-Object { "$($_.ProcessId) $($_.CommandLine)" }`,
    { PROGRAM: win32.basename(program) },
  );

/** Sends the signal to the process and its helpers, which share a process group if it leads one. */
function endProcess(id: number, signal: 'SIGTERM' | 'SIGKILL', system: BrowserSystem): void {
  for (const target of system.hasProcessGroups ? [-id, id] : [id]) {
    try {
      process.kill(target, signal);
      return;
    } catch {
      // The process leads no group, or has just ended.
    }
  }
}
