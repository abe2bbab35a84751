import { setTimeout as delay } from 'node:timers/promises';

/** Tracks background work, so that the app can wait for it before it quits. */
export interface BackgroundWork {
  /** Returns `work` itself. The caller must handle its failure. */
  track<Result>(work: Promise<Result>): Promise<Result>;
  /** Settles when all work has ended, or after this time. */
  settled(withinMs: number): Promise<void>;
}

export function createBackgroundWork(): BackgroundWork {
  const running = new Set<Promise<unknown>>();

  async function allSettled(): Promise<void> {
    // Work that has ended may have started more.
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
      const timeout = new AbortController();
      await Promise.race([
        allSettled(),
        delay(withinMs, undefined, { signal: timeout.signal }).catch(() => {}),
      ]);
      timeout.abort();
    },
  });
}
