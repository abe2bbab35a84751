import type { ChildProcess } from 'node:child_process';

/** How long to wait for the last output of a process that has exited. */
const LAST_OUTPUT_TIMEOUT_MS = 250;

/**
 * Calls the listener once the child has exited and its last output has been read. Node's "exit"
 * event comes too early for that, and "close" never comes if a process that the child started keeps
 * the output open.
 */
export function onChildEnd(
  child: ChildProcess,
  listener: (code: number | null, signal: NodeJS.Signals | null) => void,
): void {
  child.once('exit', (code, signal) => {
    const timer = setTimeout(end, LAST_OUTPUT_TIMEOUT_MS);
    child.once('close', end);
    function end(): void {
      clearTimeout(timer);
      child.off('close', end);
      listener(code, signal);
    }
  });
}
