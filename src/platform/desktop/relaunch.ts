import { spawn } from 'node:child_process';
import { getRunInfo } from './run-info.ts';

/** Starts the app as it was started. The new one goes on without this process. */
export function relaunchProcess(): void {
  const { execPath, execArgv, argv } = process;
  spawn(execPath, [...execArgv, ...argv.slice(1)], {
    detached: true,
    stdio: 'ignore',
    // On Windows it would get an empty console, and end when that is closed.
    windowsHide: true,
  });
}

/** Windows opens such a console also for an installed build that a link or a click has started. */
export function detachFromConsole(): void {
  const { system, resources } = getRunInfo();
  if (system !== 'win32' || resources === undefined || !process.stdout.isTTY) return;
  relaunchProcess();
  process.exit();
}
