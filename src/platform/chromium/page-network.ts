import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { type Cancellable, NavigationError, type Page } from '../platform.ts';
import { OUTER_HOST } from './outer-server.ts';
import { OWN_PAGE_ORIGIN, OWN_PAGE_PATH, type OwnPages } from './own-pages.ts';
import { TEMPORARY_URL_PATH } from './temporary-urls.ts';
import type { View } from './view.ts';

/** Origins that pages may not request, except for the app's own loads. */
const INTERNAL_ORIGINS = [OWN_PAGE_ORIGIN, `http://${OUTER_HOST}`];

export type PageNavigation = Cancellable & { readonly address: string };

/**
 * Handles the network requests of a page of the app: serves the app's own files, and checks
 * navigations.
 */
export interface PageNetwork {
  /** Resolves when all requests of the view are intercepted. */
  follow(view: View): Promise<unknown>;
  /** Call with the address that the app is going to load, and with undefined after the load. */
  expect(url: string | undefined): void;
  /** Calls the listener when the page itself starts a navigation of its main frame. */
  onPageNavigation(listener: (navigation: PageNavigation) => void): Unsubscribe;
  readonly onLoadFailed: Page['onLoadFailed'];
}

export function createPageNetwork(
  ownPages: OwnPages,
  /** Returns the port of the server for temporary URLs. */
  filesPort: () => number,
  /** Opens the address in a new window. */
  openWindow: (address: string) => void,
  onListenerError: (error: unknown) => void,
): PageNetwork {
  const pageNavigations = createSignal<[PageNavigation]>(onListenerError);
  const loadFailures = createSignal<[NavigationError]>(onListenerError);
  /** Address of the app's own load, later the ID of its request. */
  let expected: string | undefined;

  async function handleRequest(
    { session, frameId }: View,
    paused: Protocol.Fetch.RequestPausedEvent,
  ): Promise<void> {
    const { requestId, request, redirectedRequestId } = paused;
    const { pathname = '', origin } = URL.parse(request.url) ?? {};
    if (pathname.startsWith(TEMPORARY_URL_PATH)) {
      const url = `http://127.0.0.1:${filesPort()}${pathname}`;
      session.tell('Fetch.continueRequest', { requestId, url });
      return;
    }
    const isDocument = paused.resourceType === 'Document';
    const isPageLoad = isDocument && paused.frameId === frameId;
    const { responseStatusCode: status, responseErrorReason: failure } = paused;
    if (status !== undefined || failure !== undefined) {
      // A link of the page must not lead to an error or to a mere file, because there is no way
      // back.
      const hasFailed = status === undefined || status >= 400;
      const isFile =
        status === 200 && request.method === 'GET' && isShownFile(paused.responseHeaders ?? []);
      if (isDownload(request) || !(hasFailed || isFile)) {
        session.tell('Fetch.continueRequest', { requestId });
        return;
      }
      refuse();
      if (!hasFailed) openWindow(request.url);
      else loadFailures.emit(new NavigationError(failure ?? `HTTP ${status}`, request.url));
      return;
    }
    const isOwnLoad =
      isPageLoad &&
      expected !== undefined &&
      (request.url === expected || redirectedRequestId === expected);
    if (isOwnLoad) expected = requestId;

    if (INTERNAL_ORIGINS.includes(origin ?? '') || pathname.startsWith(OWN_PAGE_PATH)) {
      const mayRead = isOwnLoad || !isDocument;
      const file = mayRead ? await ownPages.read(request.url).catch(() => undefined) : undefined;
      if (!file) return refuse();
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'content-type', value: file.type }],
        body: file.content.toString('base64'),
      });
    } else if (!isPageLoad || isOwnLoad || !isPrevented(request.url)) {
      // Only a navigation by the page needs a check of its response, which delays the page.
      const interceptResponse = isPageLoad && !isOwnLoad;
      session.tell('Fetch.continueRequest', { requestId, interceptResponse });
    } else refuse();

    /** Keeps the current page as it is. */
    function refuse(): void {
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
  }

  function isPrevented(address: string): boolean {
    let prevented = false;
    pageNavigations.emit({
      address,
      preventDefault() {
        prevented = true;
      },
    });
    return prevented;
  }

  return {
    follow(view) {
      view.session.on('Fetch.requestPaused', (request) => void handleRequest(view, request));
      return view.session.send('Fetch.enable', {
        patterns: [
          { urlPattern: '*', resourceType: 'Document' },
          { urlPattern: `*${TEMPORARY_URL_PATH}*` },
          { urlPattern: `*${OWN_PAGE_PATH}*` },
          ...INTERNAL_ORIGINS.map((origin) => ({ urlPattern: `${origin}/*` })),
        ],
      });
    },
    expect(url) {
      expected = url && withoutFragment(url);
    },
    onPageNavigation: pageNavigations.subscribe,
    onLoadFailed: loadFailures.subscribe,
  };
}

/**
 * Browsers send this header for every page load, but not for a link with a "download" attribute.
 */
function isDownload({ headers }: Protocol.Network.Request): boolean {
  return !('Upgrade-Insecure-Requests' in headers);
}

/**
 * Returns true if the browser would show the file itself, such as an image. It downloads other
 * files.
 */
function isShownFile(headers: readonly Protocol.Fetch.HeaderEntry[]): boolean {
  const header = (wanted: string) =>
    headers.find(({ name }) => name.toLowerCase() === wanted)?.value ?? '';
  const shown = /^(text\/(?!html)|(image|audio|video)\/|application\/(json|pdf|xml)\b)/i;
  return shown.test(header('content-type')) && !/^attachment/i.test(header('content-disposition'));
}

function withoutFragment(address: string): string {
  const url = new URL(address);
  url.hash = '';
  return url.href;
}
