import type { CdpTransport } from '../../page-automation/index.ts';

/** So many loads within this time are no redirects. */
const RELOADS = 5;
const PERIOD_MS = 4000;

/** Returns a function that tells whether a page keeps reloading itself, or leads from one page to the next. */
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
