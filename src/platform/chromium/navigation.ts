import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { NavigationError } from '../platform.ts';
import { endEndlessScript } from './endless-script.ts';
import type { View } from './view.ts';

const ABORTED = 'ERR_ABORTED';
/** Replaces the loader ID for a navigation within the current document, which has none. */
const WITHIN_PAGE = 'within the page';

interface Load {
  readonly address: string;
  readonly finish: () => void;
  readonly fail: (code: string) => void;
  /** The browser's ID of the load, once the browser has accepted it. */
  loaderId?: string | undefined;
  /**
   * True if a navigation within the page has ended since the load was requested. On a busy computer,
   * that event can arrive before the response to the request.
   */
  hasEndedWithinPage?: boolean;
}

/**
 * Tracks what a view shows, and loads pages in it for the app. A new load replaces the one before.
 */
export interface Navigation {
  /**
   * Starts tracking the view. The caller enables the events of the `Page` domain, with lifecycle
   * events.
   */
  follow(view: View): void;
  /** Returns the address of the current page, or "" if there is none. */
  address(): string;
  /** Returns true until the load of the app has finished. */
  loading(): boolean;
  /** Returns true until the page that the app loads has replaced the one before. */
  leaving(): boolean;
  /**
   * Ends the load if its page is there already. Call when that page waits for something else, such
   * as the user.
   */
  settle(): void;
  /** Resolves when the page has loaded. Rejects with a `NavigationError`. */
  load(address: string): Promise<void>;
  stop(): void;
  /** Shows an empty page. */
  clear(): void;
  /**
   * Call when the renderer process has ended. Loads the current page again, or continues the
   * current load.
   */
  recover(): Promise<void>;
  /** Call when the renderer process has ended, to let the current load fail. */
  giveUp(): void;
  /** Call when the view is closed. Every load fails from then on. */
  end(): void;
  /** Calls the listener when any page has loaded, also one that the app did not load. */
  onFinished(listener: () => void): Unsubscribe;
}

export function createNavigation(options: {
  /** Runs the work when the view is ready to load pages, in the order of the calls. */
  readonly withView: (work: (view: View) => void) => void;
  /** Returns the address of a page as the app knows it, or "" for an empty page. */
  readonly addressOf: (frame: Protocol.Page.Frame) => string;
  /**
   * Resolves when a page whose load was interrupted can be left. `arrived` resolves when it is in the
   * view, or will not come.
   */
  readonly untilStarted?: (view: View, arrived: Promise<unknown>) => Promise<unknown>;
  /** Returns the address that the browser must load. Rejects with a `NavigationError`. */
  readonly prepare: (view: View, address: string) => Promise<string>;
  /**
   * Called with the address that the browser will load, and with undefined when the load has ended.
   */
  readonly expect: (url: string | undefined) => void;
  readonly onListenerError: (error: unknown) => void;
}): Navigation {
  const { withView, onListenerError } = options;
  const finished = createSignal<[]>(onListenerError);
  let frame: Protocol.Page.Frame | undefined;
  let current: Load | undefined;
  let loadedId: string | undefined;
  /** True if a load was stopped or replaced, whose page may just be starting. */
  let wasInterrupted = false;
  /** Resolves when the latest page is in the view, or will not come. */
  let arrived: Promise<unknown> = Promise.resolve();
  let ended = false;
  const address = () => (frame ? options.addressOf(frame) : '');
  /**
   * Returns true if the view already shows the document of this load, though not all of it has
   * arrived.
   */
  const isShown = (load: Load) => frame !== undefined && load.loaderId === frame.loaderId;
  const leaving = () => current !== undefined && !isShown(current);

  function load(requested: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const fail = (code: string) => reject(new NavigationError(code, requested));
      start({ address: requested, finish: resolve, fail });
    });
  }

  function start(next: Load): void {
    wasInterrupted ||= current !== undefined;
    current?.fail(ABORTED);
    current = next;
    if (ended) fail(next, ABORTED);
    else withView((view) => void navigate(view, next));
  }

  async function navigate(view: View, load: Load): Promise<void> {
    if (load !== current) return;
    let url: string;
    try {
      if (wasInterrupted) {
        wasInterrupted = false;
        await options.untilStarted?.(view, arrived);
      }
      url = await options.prepare(view, load.address);
    } catch (error) {
      if (!(error instanceof NavigationError)) onListenerError(error);
      if (load === current)
        fail(load, error instanceof NavigationError ? error.code : 'ERR_FAILED');
      return;
    }
    if (load !== current) return;
    options.expect(url);
    const before = frame?.loaderId;
    // An endless script in the current page would keep the next one from starting.
    void endEndlessScript(view.session, () => load !== current || frame?.loaderId !== before);
    load.hasEndedWithinPage = false;
    const response = view.session.send('Page.navigate', { url }).catch(() => undefined);
    arrived = response;
    const result = await response;
    if (load !== current) return;
    const failure = result ? result.errorText : ABORTED;
    if (failure) return fail(load, failure.replace(/^net::/, ''));
    load.loaderId = result?.loaderId ?? WITHIN_PAGE;
    const isWithinPage = load.loaderId === WITHIN_PAGE && load.hasEndedWithinPage;
    if (load.loaderId === loadedId || isWithinPage) settle();
  }

  function endWithinPage(): void {
    if (current?.loaderId === WITHIN_PAGE) settle();
    else if (current) current.hasEndedWithinPage = true;
  }

  function settle(): void {
    const load = current;
    current = undefined;
    options.expect(undefined);
    load?.finish();
  }

  function fail(load: Load, code: string): void {
    current = undefined;
    options.expect(undefined);
    load.fail(code);
  }

  return {
    follow({ session, frameId }) {
      session.on('Page.frameNavigated', (event) => {
        if (event.frame.id !== frameId) return;
        // A page can reload or redirect itself before it has loaded. The load then waits for its
        // successor.
        if (current && isShown(current)) current.loaderId = event.frame.loaderId;
        frame = event.frame;
      });
      session.on('Page.navigatedWithinDocument', ({ frameId: id, url }) => {
        if (id !== frameId) return;
        if (frame) frame = { ...frame, url, urlFragment: '' };
        endWithinPage();
      });
      session.on('Page.frameStoppedLoading', ({ frameId: id }) => {
        // The page has canceled the navigation, which no other event reports.
        if (id === frameId) endWithinPage();
      });
      session.on('Page.lifecycleEvent', ({ frameId: id, loaderId, name }) => {
        if (id !== frameId || name !== 'load' || address() === '') return;
        loadedId = loaderId;
        if (current?.loaderId === loaderId) settle();
        finished.emit();
      });
    },
    address,
    loading: () => current !== undefined,
    leaving,
    settle() {
      if (!leaving()) settle();
    },
    load,
    stop() {
      wasInterrupted ||= current !== undefined;
      if (current) fail(current, ABORTED);
      withView(({ session }) => session.tell('Page.stopLoading'));
    },
    clear() {
      if (current && isShown(current)) fail(current, ABORTED);
      frame = undefined;
      withView(({ session }) => session.tell('Page.navigate', { url: 'about:blank' }));
    },
    async recover() {
      if (!current) {
        if (address()) await load(address());
      } else if (current.loaderId) {
        const { finish, fail } = current;
        const requested = isShown(current) ? address() : current.address;
        current = undefined;
        start({ address: requested, finish, fail });
      }
      // Otherwise the load continues, because the browser starts a new process for it.
    },
    giveUp() {
      // Any other load continues, because the browser starts a new process for it.
      if (current?.loaderId) fail(current, 'ERR_FAILED');
    },
    end() {
      ended = true;
      if (current) fail(current, ABORTED);
    },
    onFinished: finished.subscribe,
  };
}
