import type { Log } from '../../common/log.ts';

/** Tells the page to read the usage again: at once, and for a burst of requests once more at its end. */
export interface CreditUsageChangeSignal {
  /** The usage may have changed. */
  note(): void;
  dispose(): void;
}

const CREDIT_USAGE_CHANGE_INTERVAL_MS = 10_000;

export function createCreditUsageChangeSignal(options: {
  readonly notify: () => void;
  readonly log: Log;
  readonly intervalMs?: number;
}): CreditUsageChangeSignal {
  const { notify, log, intervalMs = CREDIT_USAGE_CHANGE_INTERVAL_MS } = options;
  let pause: NodeJS.Timeout | undefined;
  let pending = false;
  let disposed = false;

  function push(): void {
    pending = false;
    pause = setTimeout(() => {
      pause = undefined;
      if (pending) push();
    }, intervalMs);
    try {
      notify();
    } catch (error) {
      const name = error instanceof Error ? error.name : 'unknown';
      log(`[credit-usage] could not announce a usage change (${name})`);
    }
  }

  return Object.freeze<CreditUsageChangeSignal>({
    note() {
      if (disposed) return;
      if (pause) pending = true;
      else push();
    },
    dispose() {
      disposed = true;
      clearTimeout(pause);
    },
  });
}
