import type { Log } from '../../common/log.ts';

export interface StreamHealthOptions {
  readonly staleMs: number;
  readonly now: () => number;
  readonly log: Log;
}

/**
 * Tells whether a harness that has connected still has an event stream open. Without one, it does
 * not learn of changes.
 */
export interface StreamHealth {
  readonly warning: boolean;
  /** Returns `warning`, and logs it if it has changed. */
  check(): boolean;
  clientInitialized(listening: boolean): void;
  streamOpened(): void;
  streamsLost(): void;
  reset(): void;
}

export function createStreamHealth({ staleMs, now, log }: StreamHealthOptions): StreamHealth {
  let initialized = false;
  /** Time since which no event stream is open. */
  let silentSince: number | undefined;
  let wasStale = false;

  const isStale = () => initialized && silentSince !== undefined && now() - silentSince >= staleMs;

  return Object.freeze<StreamHealth>({
    get warning() {
      return isStale();
    },
    check() {
      const stale = isStale();
      if (stale !== wasStale) {
        log(
          stale
            ? `no active GET stream for ${staleMs}ms after a client initialized — tools remain registered but calls will fail; Harness will not be restarted automatically`
            : 'GET stream active again, health warning cleared',
        );
      }
      wasStale = stale;
      return stale;
    },
    clientInitialized(listening) {
      initialized = true;
      if (!listening) silentSince = now();
    },
    streamOpened() {
      silentSince = undefined;
    },
    streamsLost() {
      silentSince = now();
    },
    reset() {
      initialized = false;
      silentSince = undefined;
      wasStale = false;
    },
  });
}
