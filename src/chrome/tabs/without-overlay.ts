import type { ChromeTab, ChromeTabHost } from './chrome-tab.ts';

/** What the extension draws is neither in the way of the agent's mouse nor in its pictures. */
export async function withoutOverlay<Result>(
  host: ChromeTabHost,
  tab: ChromeTab,
  signal: AbortSignal,
  run: () => Promise<Result>,
): Promise<Result> {
  try {
    await host.yieldOverlay(tab, true, signal);
    return await run();
  } finally {
    await host.yieldOverlay(tab, false, signal);
  }
}
