import type { Page } from '../../platform/index.ts';

/** Between two reloads. */
export const COOLDOWN_MS = 5000;
const MAX_RELOADS = 3;
/** After this, one granted reload takes all that were granted so far with it into oblivion. */
const RESET_MS = 4 * COOLDOWN_MS;

/** How often a page that fails may be loaded again by itself. */
export interface RendererReloadBudget {
  /** Reloads that were granted and not yet forgotten. */
  used(now: number): number;
  /** Whether the page may be loaded now; such a reload counts. */
  take(now: number): boolean;
  /** For a person who asks for the page. */
  reset(): void;
}

export function createRendererReloadBudget(): RendererReloadBudget {
  let granted: readonly number[] = [];
  let last = Number.NEGATIVE_INFINITY;

  function used(now: number): number {
    const forgottenAt = granted.findLast((time) => time + RESET_MS <= now);
    if (forgottenAt !== undefined) {
      granted = granted.filter((time) => time > forgottenAt + RESET_MS);
    }
    return granted.length;
  }

  return Object.freeze({
    used,
    take(now: number) {
      if (used(now) >= MAX_RELOADS || now - last < COOLDOWN_MS) return false;
      granted = [...granted, now];
      last = now;
      return true;
    },
    reset() {
      granted = [];
      last = Number.NEGATIVE_INFINITY;
    },
  });
}

/** For a page beside the main one: loads it again after a crash, as long as that helps. */
export function reloadAfterCrash(
  page: Pick<Page, 'onCrashed' | 'recover'>,
  giveUp: () => void,
): void {
  const budget = createRendererReloadBudget();
  page.onCrashed(() => {
    if (budget.take(performance.now())) page.recover().catch(giveUp);
    else giveUp();
  });
}
