import type { ChildProcess } from 'node:child_process';

/** How long a dead child's last output may take to arrive. */
const LAST_OUTPUT_MS = 250;

/**
 * Calls back once the child is gone and its last words are read. The system reports the exit before
 * them; it reports the end of the output never, when something that the child started holds on to it.
 */
export function onChildEnd(
  child: ChildProcess,
  listener: (code: number | null, signal: NodeJS.Signals | null) => void,
): void {
  child.once('exit', (code, signal) => {
    const timer = setTimeout(end, LAST_OUTPUT_MS);
    child.once('close', end);
    function end(): void {
      clearTimeout(timer);
      child.off('close', end);
      listener(code, signal);
    }
  });
}
