import type { Log } from '../../common/log.ts';
import { throttle } from '../../common/throttle.ts';

/**
 * Tells pages to read the credit usage again. Throttled: the first request is announced at once,
 * and later ones together.
 */
export interface CreditUsageChangeSignal {
  /** Call when the credit usage may have changed. */
  note(): void;
  dispose(): void;
}

const CREDIT_USAGE_CHANGE_INTERVAL_MS = 10_000;

export function createCreditUsageChangeSignal(options: {
  readonly notify: () => void;
  readonly log: Log;
}): CreditUsageChangeSignal {
  const { notify, log } = options;
  let disposed = false;

  const note = throttle(CREDIT_USAGE_CHANGE_INTERVAL_MS, () => {
    if (disposed) return;
    try {
      notify();
    } catch (error) {
      const name = error instanceof Error ? error.name : 'unknown';
      log(`[credit-usage] could not announce a usage change (${name})`);
    }
  });

  return Object.freeze<CreditUsageChangeSignal>({
    note,
    dispose() {
      disposed = true;
    },
  });
}
