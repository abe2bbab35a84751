import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import type { Cancellable } from '../platform.ts';
import { LENT_FILES } from './lent-files.ts';
import { OUTER_HOST } from './outer-server.ts';
import { OWN_PAGE_ORIGIN, type OwnPages } from './own-pages.ts';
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
    if (pathname.startsWith(LENT_FILES)) {
      const url = `http://127.0.0.1:${filesPort()}${pathname}`;
      session.tell('Fetch.continueRequest', { requestId, url });
      return;
    }
    const document = paused.resourceType === 'Document';
    const pageLoad = document && paused.frameId === frameId;
    if (paused.responseStatusCode !== undefined) {
      // A link of the page into nothing leaves the page where it is: there would be no way back.
      const lost = pageLoad && expected === undefined && paused.responseStatusCode >= 400;
      if (lost) refuse();
      else session.tell('Fetch.continueRequest', { requestId });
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
          { urlPattern: `*${LENT_FILES}*` },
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

function withoutFragment(address: string): string {
  const url = new URL(address);
  url.hash = '';
  return url.href;
}
