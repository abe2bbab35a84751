import { setTimeout as delay } from 'node:timers/promises';

/** What runs without anybody waiting for it, so that a quit can. */
export interface BackgroundWork {
  /** Answers the work itself. Its failure is its owner's to handle, and never ends the app. */
  track<Result>(work: Promise<Result>): Promise<Result>;
  /** Settles when nothing runs any more, or when the time is up. */
  settled(withinMs: number): Promise<void>;
}

export function createBackgroundWork(): BackgroundWork {
  const running = new Set<Promise<unknown>>();

  async function allSettled(): Promise<void> {
    // What ends may have begun something else.
    while (running.size > 0) await Promise.all(running);
  }

  return Object.freeze<BackgroundWork>({
    track(work) {
      const end = work.then(
        () => void running.delete(end),
        () => void running.delete(end),
      );
      running.add(end);
      return work;
    },
    async settled(withinMs) {
      const timeUp = new AbortController();
      await Promise.race([
        allSettled(),
        delay(withinMs, undefined, { signal: timeUp.signal }).catch(() => {}),
      ]);
      timeUp.abort();
    },
  });
}
