// Runs first in the harness's process: loads the harness, says why it could not start or had to end,
// and takes it along when the app is gone.
import { pathToFileURL } from 'node:url';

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
  await import(pathToFileURL(process.argv[1]));
} catch (error) {
  console.error(`RAVK entry failed: ${error?.message ?? error}`);
  process.exit(1);
}

function leave() {
  process.kill(process.pid, 'SIGTERM');
  setTimeout(() => process.kill(process.pid, 'SIGKILL'), 4000).unref();
}
