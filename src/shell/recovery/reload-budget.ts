import type { Page } from '../../platform/index.ts';

/** Minimum time between two reloads. */
export const COOLDOWN_MS = 5000;
const MAX_RELOADS = 3;
/**
 * When a reload is this old, it no longer counts, and neither do all earlier ones and those that
 * followed it within the same time.
 */
const RESET_MS = 4 * COOLDOWN_MS;

/** Limits how often a crashed page is reloaded. */
export interface RendererReloadBudget {
  /** Returns the number of reloads that still count. */
  used(now: number): number;
  /** Returns true if the page may be reloaded now, and counts the reload. */
  take(now: number): boolean;
  /** Call when the user asks for the page. */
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

/** Reloads a page after a crash, as often as the budget allows. Calls `giveUp` after that. */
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
