import { spawn } from 'node:child_process';
import { getRunInfo } from './run-info.ts';

/** Starts the app again with the same command line. The new process is independent of this one. */
export function relaunchProcess(): void {
  const { execPath, execArgv, argv } = process;
  spawn(execPath, [...execArgv, ...argv.slice(1)], {
    detached: true,
    stdio: 'ignore',
    // Otherwise Windows opens an empty console, and closing it ends the app.
    windowsHide: true,
  });
}

/**
 * Restarts an installed build without the console that Windows opens when a link or a click starts
 * it.
 */
export function detachFromConsole(): void {
  const { system, resources } = getRunInfo();
  if (system !== 'win32' || resources === undefined || !process.stdout.isTTY) return;
  relaunchProcess();
  process.exit();
}
