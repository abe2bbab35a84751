import type { CdpTransport } from '../../page-automation/index.ts';

/** A page that loads this many times within the period reloads itself. Redirects are fewer. */
const RELOADS = 5;
const PERIOD_MS = 4000;

/**
 * Returns a function that returns true if a page keeps reloading itself or opening the next page.
 */
export function trackReloads(cdp: CdpTransport): (targetId: string) => boolean {
  const loads = new Map<string, readonly number[]>();
  cdp.subscribe((event) => {
    if (event.kind === 'detached') loads.delete(event.targetId);
    else if (event.method === 'Page.frameNavigated' && !Object(event.params).frame?.parentId) {
      const latest = [...(loads.get(event.targetId) ?? []), performance.now()].slice(-RELOADS);
      loads.set(event.targetId, latest);
    }
  });
  return (targetId) => {
    const [first, ...others] = loads.get(targetId) ?? [];
    if (first === undefined || others.length < RELOADS - 1) return false;
    return performance.now() - first < PERIOD_MS;
  };
}
