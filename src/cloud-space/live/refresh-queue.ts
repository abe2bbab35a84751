import { errorClassOf } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { type RefreshTarget, refreshTargetKey } from './refresh-target.ts';

export interface RefreshQueue {
  request(target: RefreshTarget): void;
  /** Nobody wants what was asked for. Reads under way see it by their signal. */
  forget(): void;
}

/** So many notices as come within this time lead to one read of each thing. */
const WINDOW_MS = 250;

/** Reads again what has changed, once for many notices, and never the same thing twice at once. */
export function createRefreshQueue(options: {
  readonly isWanted: (target: RefreshTarget) => boolean;
  readonly read: (target: RefreshTarget, signal: AbortSignal) => Promise<void>;
  readonly log: Log;
}): RefreshQueue {
  const { isWanted, read, log } = options;
  const pending = new Map<string, RefreshTarget>();
  /** Whether each must be read once more when it has ended. */
  let running = new Map<string, boolean>();
  let present = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  function request(target: RefreshTarget): void {
    const key = refreshTargetKey(target);
    if (!isWanted(target)) return;
    if (running.has(key)) {
      running.set(key, true);
      return;
    }
    pending.set(key, target);
    timer ??= setTimeout(flush, WINDOW_MS);
  }

  function flush(): void {
    timer = undefined;
    const targets = [...pending.values()];
    pending.clear();
    for (const target of targets) void reread(target);
  }

  async function reread(target: RefreshTarget): Promise<void> {
    const key = refreshTargetKey(target);
    const mine = running;
    mine.set(key, false);
    await read(target, present.signal).catch((error) =>
      log(`live re-read of ${target.kind} threw: ${errorClassOf(error)}`),
    );
    const again = mine.get(key);
    mine.delete(key);
    if (again && mine === running) request(target);
  }

  return {
    request,
    forget() {
      present.abort();
      present = new AbortController();
      clearTimeout(timer);
      timer = undefined;
      pending.clear();
      running = new Map();
    },
  };
}
