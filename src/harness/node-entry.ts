// Runs first in the harness's process: loads the harness, reports why it could not start or has
// crashed, and ends it when the app is gone.
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { describeError } from '../common/errors.ts';
import { descendantProcesses, killProcess } from './processes.ts';

const EXIT_TIMEOUT_MS = 4_000;

// Removes this file, so that the harness finds the command line of a direct start.
process.argv.splice(1, 1);

// The app holds the other end and never sends anything. The pipe breaks when the app is gone.
process.stdin.on('end', exit).on('error', exit).resume();
process.stdin.unref();

process.on('uncaughtExceptionMonitor', (error, origin) => {
  // If the harness handles the exception itself, it keeps running.
  if (process.listenerCount('uncaughtException') > 0) return;
  const kind = origin === 'unhandledRejection' ? 'unhandled rejection' : 'uncaught exception';
  console.error(`${kind}: ${error}`);
});

try {
  await import(String(pathToFileURL(process.argv[1] ?? '')));
} catch (error) {
  console.error(`RAVK entry failed: ${describeError(error)}`);
  process.exit(1);
}

async function exit(): Promise<void> {
  // Windows has no signal that asks a process to exit.
  if (process.platform !== 'win32') {
    process.kill(process.pid, 'SIGTERM');
    await delay(EXIT_TIMEOUT_MS, undefined, { ref: false });
  }
  for (const { id } of await descendantProcesses(process.pid)) killProcess(id);
  killProcess(process.pid);
}
