import {
  AgentBrowserError,
  type CdpEvent,
  type CdpTransport,
} from '../../page-automation/index.ts';

/** Tracks crashed pages, because they never respond to a command. */
export interface CrashTracker {
  /** Returns a signal that aborts when the page crashes. It has aborted if the page has crashed already. */
  signalOf(targetId: string): AbortSignal;
  /** Call when the tab is about to open a page, which starts a new renderer process. */
  forget(targetId: string): void;
}

export function trackCrashes(cdp: CdpTransport): CrashTracker {
  const pages = new Map<string, AbortController>();

  function pageOf(targetId: string): AbortController {
    const page = pages.get(targetId) ?? new AbortController();
    pages.set(targetId, page);
    return page;
  }

  const forget = (targetId: string) => void pages.delete(targetId);
  cdp.subscribe((event) => {
    if (isCrash(event)) pageOf(event.targetId).abort(pageCrashed());
    else if (isEndOfCrash(event)) forget(event.targetId);
  });
  return Object.freeze<CrashTracker>({ signalOf: (targetId) => pageOf(targetId).signal, forget });
}

const isCrash = (event: CdpEvent): boolean =>
  event.kind === 'event' && event.method === 'Inspector.targetCrashed';

/** The user may reload the page, too. */
const isEndOfCrash = (event: CdpEvent): boolean =>
  event.kind === 'detached' || event.method === 'Inspector.targetReloadedAfterCrash';

function pageCrashed(): AgentBrowserError {
  return new AgentBrowserError(
    'tab-crashed',
    'the page has crashed. Open it again with navigate; if it crashes again, tell the user.',
  );
}
