import type { Protocol } from 'devtools-protocol';
import { createSignal } from '../../common/signal.ts';
import { type Cancellable, NavigationError } from '../platform.ts';
import { OWN_PAGE_ORIGIN, type OwnPages } from './own-pages.ts';
import type { ProtocolSession } from './protocol.ts';
import { SHELL_HOST } from './shell-server.ts';

const ABORTED = 'ERR_ABORTED';
/** Origins that no page may reach, in no frame. */
const CLOSED_ORIGINS = [OWN_PAGE_ORIGIN, `http://${SHELL_HOST}`];
/** A page whose process ends more often than this within a minute is left alone. */
const RELOADS_PER_MINUTE = 3;

interface Load {
  readonly address: string;
  readonly finish: () => void;
  readonly fail: (code: string) => void;
  /** The browser's name for it, once it has reached the view. */
  loaderId?: string | undefined;
}

/** What the view shows, and how it comes to show something else. */
export interface Navigation {
  /** Settles when the view can load its first page. */
  follow(view: ProtocolSession, frameId: string): Promise<unknown>;
  /** Empty while nothing is shown; our own pages as "file:" addresses. */
  address(): string;
  load(address: string): Promise<void>;
  stop(): void;
  /** The view is gone: nothing will load any more. */
  end(): void;
  onFinished: (listener: () => void) => () => void;
  onPageMove: (listener: (event: Cancellable & { readonly address: string }) => void) => () => void;
}

export function createNavigation(options: {
  /** Runs the work when the view is ready for pages, in the order of the calls. */
  readonly withView: (work: (view: ProtocolSession) => void) => void;
  readonly ownPages: OwnPages;
  /** Before a page of that address begins. */
  readonly prepare: (address: string) => void;
  readonly onListenerError: (error: unknown) => void;
  readonly onCrash: (reloading: boolean) => void;
}): Navigation {
  const { withView, ownPages, onListenerError } = options;
  const finished = createSignal<[]>(onListenerError);
  const pageMoves = createSignal<[Cancellable & { readonly address: string }]>(onListenerError);
  let shown = '';
  let current: Load | undefined;
  let loadedId: string | undefined;
  /** What the program's own load will ask for next: its address, later the request to be redirected. */
  let expected: string | undefined;
  let crashes: readonly number[] = [];
  let ended = false;

  function follow(view: ProtocolSession, frameId: string): Promise<unknown> {
    view.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== frameId) return;
      const blank = frame.unreachableUrl !== undefined || frame.url.startsWith('about:');
      shown = blank ? '' : ownPages.publicAddress(frame.url + (frame.urlFragment ?? ''));
    });
    view.on('Page.navigatedWithinDocument', ({ frameId: id, url }) => {
      if (id === frameId) shown = ownPages.publicAddress(url);
    });
    view.on('Page.lifecycleEvent', ({ frameId: id, loaderId, name }) => {
      if (id !== frameId || name !== 'load' || shown === '') return;
      loadedId = loaderId;
      if (current?.loaderId === loaderId) settle(view);
      finished.emit();
    });
    view.on('Inspector.targetCrashed', () => recover());
    view.on('Fetch.requestPaused', (request) => void decide(view, frameId, request));
    return view.send('Fetch.enable', {
      patterns: [
        { urlPattern: '*', resourceType: 'Document' },
        ...CLOSED_ORIGINS.map((origin) => ({ urlPattern: `${origin}/*` })),
      ],
    });
  }

  function load(address: string): Promise<void> {
    return new Promise((resolve, reject) => {
      begin({
        address,
        finish: resolve,
        fail: (code) => reject(new NavigationError(code, address)),
      });
    });
  }

  function begin(next: Load): void {
    current?.fail(ABORTED);
    current = next;
    if (ended) fail(next, ABORTED);
    else {
      withView((view) => {
        navigate(view, next).catch((error) => {
          onListenerError(error);
          if (next === current) fail(next, 'ERR_FAILED');
        });
      });
    }
  }

  async function navigate(view: ProtocolSession, load: Load): Promise<void> {
    if (load !== current) return;
    const url = ownPages.admit(load.address);
    if (url === undefined) return fail(load, 'ERR_FILE_NOT_FOUND');
    if (!URL.canParse(url)) return fail(load, 'ERR_INVALID_URL');
    options.prepare(load.address);
    if (url === load.address) await removeServiceWorkers(view, url);
    if (load !== current) return;
    expected = withoutFragment(url);
    const answer = await view.send('Page.navigate', { url }).catch(() => undefined);
    if (load !== current) return;
    if (!answer) return fail(load, ABORTED);
    if (answer.errorText) {
      // The browser's own error page is none of ours.
      if (answer.errorText !== `net::${ABORTED}`) {
        shown = '';
        view.tell('Page.navigate', { url: 'about:blank' });
      }
      return fail(load, answer.errorText.replace(/^net::/, ''));
    }
    load.loaderId = answer.loaderId;
    // Without one it was a move within the page that is already there.
    if (!answer.loaderId || answer.loaderId === loadedId) settle(view);
  }

  function settle(view: ProtocolSession): void {
    current?.finish();
    current = undefined;
    expected = undefined;
    // Nothing leads back to a page that the program has replaced, least of all to one of ours.
    view.tell('Page.resetNavigationHistory');
  }

  function fail(load: Load, code: string): void {
    current = undefined;
    expected = undefined;
    load.fail(code);
  }

  function recover(): void {
    const now = Date.now();
    crashes = crashes.filter((time) => now - time < 60_000);
    const again = crashes.length < RELOADS_PER_MINUTE;
    crashes = [...crashes, now];
    options.onCrash(again);
    if (!again) {
      // A load that has no page yet gets a process of its own.
      if (current?.loaderId) fail(current, 'ERR_FAILED');
    } else if (current) {
      const load = current;
      current = undefined;
      begin({ address: load.address, finish: load.finish, fail: load.fail });
    } else if (shown) begin({ address: shown, finish() {}, fail() {} });
  }

  async function decide(
    view: ProtocolSession,
    frameId: string,
    paused: Protocol.Fetch.RequestPausedEvent,
  ): Promise<void> {
    const { requestId, request, redirectedRequestId } = paused;
    const pageLoad = paused.resourceType === 'Document' && paused.frameId === frameId;
    const ours =
      pageLoad &&
      expected !== undefined &&
      (request.url === expected || redirectedRequestId === expected);
    if (ours) expected = requestId;

    if (CLOSED_ORIGINS.includes(URL.parse(request.url)?.origin ?? '')) {
      const mayRead = ours || paused.resourceType !== 'Document';
      const file = mayRead ? await ownPages.read(request.url).catch(() => undefined) : undefined;
      if (!file) return refuse();
      view.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'content-type', value: file.type }],
        body: file.content.toString('base64'),
      });
    } else if (!pageLoad || ours || !isHeldBack(request.url)) {
      view.tell('Fetch.continueRequest', { requestId });
    } else refuse();

    // The page that is there stays as it is.
    function refuse(): void {
      view.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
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
    follow,
    address: () => shown,
    load,
    stop() {
      if (current) fail(current, ABORTED);
      withView((view) => view.tell('Page.stopLoading'));
    },
    end() {
      ended = true;
      if (current) fail(current, ABORTED);
    },
    onFinished: finished.subscribe,
    onPageMove: pageMoves.subscribe,
  };
}

/** One that an earlier page left would answer in the server's place, and see the secrets in the address. */
async function removeServiceWorkers(view: ProtocolSession, address: string): Promise<void> {
  const { origin } = new URL(address);
  const workers = { origin, storageTypes: 'service_workers' };
  // Fails when the window is being closed, which the load then tells.
  await view.send('Storage.clearDataForOrigin', workers).catch(() => {});
}

function withoutFragment(address: string): string {
  const url = new URL(address);
  url.hash = '';
  return url.href;
}
