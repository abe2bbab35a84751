import { wait } from '../common/wait.ts';
import type { CdpTransport } from './cdp-transport.ts';

interface FrameLoad {
  readonly targetId: string;
  readonly startedAt: number;
  /** True for the main frame once it shows its new page. */
  readonly isNewPage: boolean;
  /** Time when the load ended, or after which nothing waits for it any more. */
  readonly end: number;
}

/**
 * Loads that began earlier have nothing to do with the agent's last input. Some pages load a frame
 * again and again, such as an advertisement, or a hidden frame that waits for news from the server.
 */
const RECENT_MS = 1000;
const TIMEOUT_MS = 10_000;
/** Starts when the frame shows its new page. Some pages never finish loading. */
const CONTENT_TIMEOUT_MS = 3000;
const POLL_MS = 50;

/**
 * Returns a function that waits for the frames that the agent's last input has loaded. Until the
 * server answers, a frame shows its previous page, as if a click had had no effect.
 */
export function trackFrameLoads(
  cdp: CdpTransport,
): (targetId: string, signal: AbortSignal) => Promise<void> {
  /** Latest load of each frame, by frame ID. */
  const loads = new Map<string, FrameLoad>();
  const isAwaited = (frameId: string) => performance.now() < (loads.get(frameId)?.end ?? 0);

  const forgetLoads = (targetId: string) => {
    for (const [id, load] of loads) if (load.targetId === targetId) loads.delete(id);
  };
  cdp.subscribe((event) => {
    const { targetId } = event;
    if (event.kind === 'detached') return forgetLoads(targetId);
    const now = performance.now();
    const { frameId, frame } = Object(event.params);
    switch (event.method) {
      case 'Page.frameStartedLoading': {
        // A page that opens the next one at once continues the same load.
        const previous = loads.get(frameId);
        const startedAt = previous && now < previous.end + POLL_MS ? previous.startedAt : now;
        loads.set(frameId, { targetId, startedAt, isNewPage: false, end: Infinity });
        break;
      }
      case 'Page.frameNavigated': {
        const load = loads.get(frame.id);
        const isNewPage = !frame.parentId;
        // The browser may not report that the frames of the previous page are gone.
        if (isNewPage) forgetLoads(targetId);
        const end = isNewPage ? now : now + CONTENT_TIMEOUT_MS;
        if (load) loads.set(frame.id, { ...load, isNewPage, end });
        break;
      }
      case 'Page.frameStoppedLoading': {
        const load = loads.get(frameId);
        if (load) loads.set(frameId, { ...load, isNewPage: false, end: now });
        break;
      }
      case 'Page.frameDetached':
        loads.delete(frameId);
    }
  });

  return async (targetId, signal) => {
    const start = performance.now();
    const recent = [...loads].filter(
      ([, load]) => load.targetId === targetId && load.startedAt > start - RECENT_MS,
    );
    // The first frames of a new page are often advertisements and chat windows.
    if (recent.some(([, { isNewPage }]) => isNewPage)) return;
    let frames = recent.map(([id]) => id).filter(isAwaited);
    while (frames.length > 0 && performance.now() < start + TIMEOUT_MS && !signal.aborted) {
      await wait(POLL_MS, signal);
      frames = frames.filter(isAwaited);
    }
  };
}
