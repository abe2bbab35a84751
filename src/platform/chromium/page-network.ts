import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { Cancellable } from '../platform.ts';
import { OUTER_HOST } from './outer-server.ts';
import { OWN_PAGE_ORIGIN, type OwnPages } from './own-pages.ts';
import { TEMPORARY_URL_PATH } from './temporary-urls.ts';
import type { View } from './view.ts';

/** Origins that no page may reach, in no frame. */
const CLOSED_ORIGINS = [OWN_PAGE_ORIGIN, `http://${OUTER_HOST}`];

export type PageMove = Cancellable & { readonly address: string };

/** What the app's page asks the network for: its own files come from here, and its moves are asked about. */
export interface PageNetwork {
  /** Settles when nothing gets past it. */
  follow(view: View): Promise<unknown>;
  /** The program's own load will ask for this next; nothing when that is over. */
  expect(url: string | undefined): void;
  /** A move that the page itself starts in its main frame. */
  onPageMove(listener: (move: PageMove) => void): Unsubscribe;
}

export function createPageNetwork(
  ownPages: OwnPages,
  /** Where the files are that the page is lent. */
  filesPort: () => number,
  /** Shows the address in a window of its own. */
  openApart: (address: string) => void,
  onListenerError: (error: unknown) => void,
): PageNetwork {
  const pageMoves = createSignal<[PageMove]>(onListenerError);
  /** An address, later the request that may be redirected. */
  let expected: string | undefined;

  async function decide(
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
    const document = paused.resourceType === 'Document';
    const pageLoad = document && paused.frameId === frameId;
    const { responseStatusCode: status, responseErrorReason: failure } = paused;
    if (status !== undefined || failure !== undefined) {
      // A page stays where its link leads to nothing, or to a mere file: there would be no way back.
      const byPage = pageLoad && requestId !== expected && !isDownload(request);
      const lost = status === undefined || status >= 400;
      const file =
        status === 200 && request.method === 'GET' && isShownFile(paused.responseHeaders ?? []);
      if (!byPage || !(lost || file)) {
        session.tell('Fetch.continueRequest', { requestId });
        return;
      }
      refuse();
      if (!lost) openApart(request.url);
      return;
    }
    const ours =
      pageLoad &&
      expected !== undefined &&
      (request.url === expected || redirectedRequestId === expected);
    if (ours) expected = requestId;

    if (CLOSED_ORIGINS.includes(origin ?? '')) {
      const mayRead = ours || !document;
      const file = mayRead ? await ownPages.read(request.url).catch(() => undefined) : undefined;
      if (!file) return refuse();
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'content-type', value: file.type }],
        body: file.content.toString('base64'),
      });
    } else if (!pageLoad || ours || !isHeldBack(request.url)) {
      session.tell('Fetch.continueRequest', { requestId });
    } else refuse();

    // The page that is there stays as it is.
    function refuse(): void {
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
  }

  function isHeldBack(address: string): boolean {
    let prevented = false;
    pageMoves.emit({
      address,
      preventDefault() {
        prevented = true;
      },
    });
    return prevented;
  }

  return {
    follow(view) {
      view.session.on('Fetch.requestPaused', (request) => void decide(view, request));
      return view.session.send('Fetch.enable', {
        patterns: [
          { urlPattern: '*', resourceType: 'Document' },
          { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
          { urlPattern: `*${TEMPORARY_URL_PATH}*` },
          ...CLOSED_ORIGINS.map((origin) => ({ urlPattern: `${origin}/*` })),
        ],
      });
    },
    expect(url) {
      expected = url && withoutFragment(url);
    },
    onPageMove: pageMoves.subscribe,
  };
}

/** A link to a file that is to be kept says nothing of what a page could be made of. */
function isDownload({ headers }: Protocol.Network.Request): boolean {
  return !('Upgrade-Insecure-Requests' in headers);
}

/** What the browser shows as it is, with nothing around it; it keeps other files as downloads. */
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
