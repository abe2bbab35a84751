import type { ProtocolSession } from './protocol.ts';
import type { Targets } from './targets.ts';

/** Refuses what is loaded in nobody's view, and so past everything that is decided for a view. */
export function blockUnownedRequests(
  browser: ProtocolSession,
  targets: Targets,
  /** Whether a page of the app is from there. */
  isAppOrigin: (origin: string) => boolean,
): void {
  browser.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    // A window that a page opens is refused; one without an opener would load before that, and take
    // our cookies to whatever serves it.
    const ofNewWindow = targets.get(frameId)?.openerId !== undefined;
    // What a guest's service worker asks for, no filter sees. So it never gets its script.
    const ofWorker = 'Service-Worker' in request.headers;
    if (ofNewWindow || (ofWorker && !isAppOrigin(new URL(request.url).origin))) {
      browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else browser.tell('Fetch.continueRequest', { requestId });
  });
  browser.tell('Fetch.enable', {
    patterns: [
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: '*', resourceType: 'Other' },
    ],
  });
}
