/**
 * Limits how often `work` runs. The first call runs it at once. Calls during the pause after a run
 * lead to one more run when the pause ends.
 */
export function throttle(pauseMs: number | (() => number), work: () => void): () => void {
  let pausing = false;
  let isPending = false;

  return function run(): void {
    isPending = pausing;
    if (pausing) return;
    pausing = true;
    const pause = typeof pauseMs === 'number' ? pauseMs : pauseMs();
    setTimeout(() => {
      pausing = false;
      if (isPending) run();
    }, pause).unref();
    work();
  };
}
