import { VIEW_PATH } from './outer-server.ts';
import type { ProtocolSession } from './protocol.ts';
import type { Targets } from './targets.ts';

/** Names an empty icon, or the browser would ask the server for one. */
const EMPTY_PAGE = '<!doctype html><link rel="icon" href="data:,">';

/**
 * Blocks requests that belong to no view, because no filter of a view would see them. Also serves
 * the empty page with which a window's view starts, if it has the origin of another server.
 */
export function blockUnownedRequests(
  browser: ProtocolSession,
  targets: Targets,
  {
    isAppOrigin,
    isForeignWindow,
    pageOrigin,
  }: {
    /** Returns true if the app shows a page of this origin. */
    readonly isAppOrigin: (origin: string) => boolean;
    readonly isForeignWindow: (targetId: string) => boolean;
    readonly pageOrigin: string | undefined;
  },
): void {
  browser.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    // Pages may not open windows. A window opened with "noopener" would send its first request,
    // with the app's cookies, before it is closed.
    const isNewWindow = targets.get(frameId)?.openerId !== undefined || isForeignWindow(frameId);
    // The requests of a service worker pass no filter. So a guest's worker never gets its script.
    const isServiceWorker = 'Service-Worker' in request.headers;
    if (isNewWindow || (isServiceWorker && !isAppOrigin(new URL(request.url).origin))) {
      browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (pageOrigin && request.url.startsWith(`${pageOrigin}${VIEW_PATH}`)) {
      browser.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'content-type', value: 'text/html' }],
        body: Buffer.from(EMPTY_PAGE).toString('base64'),
      });
    } else browser.tell('Fetch.continueRequest', { requestId });
  });
  browser.tell('Fetch.enable', {
    patterns: [
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: '*', resourceType: 'Other' },
    ],
  });
}
