import type { ProtocolSession } from './protocol.ts';
import type { Targets } from './targets.ts';

/** Blocks requests that belong to no view, because no filter of a view would see them. */
export function blockUnownedRequests(
  browser: ProtocolSession,
  targets: Targets,
  /** Returns true if the app shows a page of this origin. */
  isAppOrigin: (origin: string) => boolean,
): void {
  browser.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    // Pages may not open windows. A window opened with "noopener" would send its first request,
    // with the app's cookies, before it is closed.
    const isNewWindow = targets.get(frameId)?.openerId !== undefined;
    // The requests of a service worker pass no filter. So a guest's worker never gets its script.
    const isServiceWorker = 'Service-Worker' in request.headers;
    if (isNewWindow || (isServiceWorker && !isAppOrigin(new URL(request.url).origin))) {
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
