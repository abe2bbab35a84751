// Runs first in the harness's process: loads the harness, says why it could not start or had to end,
// and takes it along when the app is gone.
import { pathToFileURL } from 'node:url';

// The harness finds its command line as if it had been started directly.
process.argv.splice(1, 1);

// Only the app holds the other end, and it never sends anything: the end of the input is its end.
process.stdin.on('end', leave).on('error', leave).resume();
process.stdin.unref();

process.on('uncaughtExceptionMonitor', (error, origin) => {
  // With a listener of its own the harness lives on.
  if (process.listenerCount('uncaughtException') > 0) return;
  const kind = origin === 'unhandledRejection' ? 'unhandled rejection' : 'uncaught exception';
  console.error(`${kind}: ${error instanceof Error ? `${error.name}: ${error.message}` : error}`);
});

try {
  await import(pathToFileURL(process.argv[1]).href);
} catch (error) {
  const message = `RAVK entry failed: ${error instanceof Error ? error.message : error}\n`;
  process.stderr.write(message, () => process.exit(1));
}

function leave() {
  process.kill(process.pid, 'SIGTERM');
  setTimeout(() => process.kill(process.pid, 'SIGKILL'), 4000);
}
