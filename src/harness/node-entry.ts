// Runs first in the harness's process: loads the harness, says why it could not start or had to end,
// and takes it along when the app is gone.
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { describeError } from '../common/errors.ts';
import { descendantProcesses, killProcess } from './processes.ts';

const PATIENCE_MS = 4_000;

// The harness finds its command line as if it had been started directly.
process.argv.splice(1, 1);

// The app holds the other end and never sends anything. The pipe breaks when the app is gone.
process.stdin.on('end', leave).on('error', leave).resume();
process.stdin.unref();

process.on('uncaughtExceptionMonitor', (error, origin) => {
  // A harness with a listener of its own lives on.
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

async function leave(): Promise<void> {
  // On Windows nobody can be asked to go.
  if (process.platform !== 'win32') {
    process.kill(process.pid, 'SIGTERM');
    await delay(PATIENCE_MS, undefined, { ref: false });
  }
  for (const { id } of await descendantProcesses(process.pid)) killProcess(id);
  killProcess(process.pid);
}
