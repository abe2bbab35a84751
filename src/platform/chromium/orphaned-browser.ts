import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';

const POLL_MS = 50;
/** A browser whose app was killed mostly goes by itself, and saves before what it holds. */
const PATIENCE_MS = 2_000;
/** How long a killed one may take to vanish. */
const KILL_LIMIT_MS = 2_000;
const TOOL_LIMIT_MS = 5_000;

/** Notes in the profile which program works on it, for an app that starts after this one was killed. */
export function recordBrowserProcess(profileDirectory: string, id: number): void {
  try {
    writeFileSync(notePath(profileDirectory), String(id));
  } catch {
    // On a full disk it is only not found again.
  }
}

/**
 * A browser whose app is killed while the two start never ends, but takes its mark off the profile. The
 * next one would work on the same files beside it.
 */
export async function endOrphanedBrowser(
  profileDirectory: string,
  patienceMs = PATIENCE_MS,
): Promise<void> {
  const id = readNote(profileDirectory);
  const began = performance.now();
  const elapsed = () => performance.now() - began;
  while (elapsed() < patienceMs + KILL_LIMIT_MS && (await worksOn(id, profileDirectory))) {
    if (elapsed() > patienceMs) killWithHelpers(id);
    await sleep(POLL_MS);
  }
}

function readNote(profileDirectory: string): number {
  try {
    return Number.parseInt(readFileSync(notePath(profileDirectory), 'utf8'), 10) || 0;
  } catch {
    return 0;
  }
}

function notePath(profileDirectory: string): string {
  return join(profileDirectory, 'orvane-browser-process');
}

/** The number may be another program's by now. */
async function worksOn(id: number, profileDirectory: string): Promise<boolean> {
  if (id <= 0) return false;
  try {
    process.kill(id, 0);
    return (await commandLineOf(id)).includes(`--user-data-dir=${profileDirectory}`);
  } catch {
    return false;
  }
}

async function commandLineOf(id: number): Promise<string> {
  if (process.platform === 'linux') return readFile(`/proc/${id}/cmdline`, 'utf8');
  // In UTF-8: a person's name in the path may be Chinese.
  const question = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
    (Get-CimInstance Win32_Process -Filter "ProcessId=${id}").CommandLine`;
  const [tool, ...args] =
    process.platform === 'win32'
      ? ['powershell', '-NoLogo', '-NoProfile', '-NonInteractive', '-Command', question]
      : ['ps', '-ww', '-o', 'command=', '-p', String(id)];
  const options = { timeout: TOOL_LIMIT_MS, windowsHide: true };
  return (await promisify(execFile)(tool, args, options)).stdout;
}

function killWithHelpers(id: number): void {
  try {
    process.kill(process.platform === 'win32' ? id : -id, 'SIGKILL');
  } catch {
    // It has ended in this very moment.
  }
}
