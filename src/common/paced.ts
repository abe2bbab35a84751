/** Does the work at once, but then no sooner again than after the pause. Whatever comes last is done. */
export function paced(pauseMs: number, work: () => void): () => void {
  let pausing = false;
  let wanted = false;

  return function ask(): void {
    wanted = pausing;
    if (pausing) return;
    pausing = true;
    setTimeout(() => {
      pausing = false;
      if (wanted) ask();
    }, pauseMs).unref();
    work();
  };
}
