import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { type RefreshTarget, refreshTargetKey } from './refresh-target.ts';

export interface RefreshQueue {
  request(target: RefreshTarget): void;
  /** Drops queued refreshes and aborts the signal of running ones. */
  cancelAll(): void;
}

/** Notices that arrive within this time cause one refresh per target. */
const BATCH_WINDOW_MS = 250;

/** Refreshes changed data. Merges notices per target, and never refreshes one twice at a time. */
export function createRefreshQueue(options: {
  readonly isWanted: (target: RefreshTarget) => boolean;
  readonly read: (target: RefreshTarget, signal: AbortSignal) => Promise<void>;
  readonly log: Log;
}): RefreshQueue {
  const { isWanted, read, log } = options;
  const pending = new Map<string, RefreshTarget>();
  /** Running refreshes by target key. True if the target needs another one afterwards. */
  let running = new Map<string, boolean>();
  let controller = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  function request(target: RefreshTarget): void {
    const key = refreshTargetKey(target);
    if (!isWanted(target)) return;
    if (running.has(key)) {
      running.set(key, true);
      return;
    }
    pending.set(key, target);
    timer ??= setTimeout(flush, BATCH_WINDOW_MS);
  }

  function flush(): void {
    timer = undefined;
    const targets = [...pending.values()];
    pending.clear();
    for (const target of targets) void refresh(target);
  }

  async function refresh(target: RefreshTarget): Promise<void> {
    const key = refreshTargetKey(target);
    const runningAtStart = running;
    runningAtStart.set(key, false);
    await read(target, controller.signal).catch((error) =>
      log(`live re-read of ${target.kind} threw: ${errorClassOf(error)}`),
    );
    const again = runningAtStart.get(key);
    runningAtStart.delete(key);
    if (again && runningAtStart === running) request(target);
  }

  return {
    request,
    cancelAll() {
      controller.abort();
      controller = new AbortController();
      clearTimeout(timer);
      timer = undefined;
      pending.clear();
      running = new Map();
    },
  };
}
