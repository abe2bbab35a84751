/** Does the work at once, but then no sooner again than after the pause. Whatever comes last is done. */
export function throttle(pauseMs: number | (() => number), work: () => void): () => void {
  let pausing = false;
  let wanted = false;

  return function ask(): void {
    wanted = pausing;
    if (pausing) return;
    pausing = true;
    const pause = typeof pauseMs === 'number' ? pauseMs : pauseMs();
    setTimeout(() => {
      pausing = false;
      if (wanted) ask();
    }, pause).unref();
    work();
  };
}
