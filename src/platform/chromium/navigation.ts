import type { Protocol } from 'devtools-protocol';
import { createSignal, type Unsubscribe } from '../../common/signal.ts';
import { NavigationError } from '../platform.ts';
import { endEndlessScript } from './endless-script.ts';
import type { View } from './view.ts';

const ABORTED = 'ERR_ABORTED';
/** Stands for the browser's name of a load, which a move within the page that is there has not. */
const WITHIN_PAGE = 'within the page';

interface Load {
  readonly address: string;
  readonly finish: () => void;
  readonly fail: (code: string) => void;
  /** The browser's name for it, once it has reached the view. */
  loaderId?: string | undefined;
}

/** What a view shows, and the loads that the program starts in it: the latest one counts. */
export interface Navigation {
  /** Once `Page.enable` and its lifecycle events are asked for. */
  follow(view: View): void;
  /** Of what is shown; empty for nothing. */
  address(): string;
  /** Whether a load of the program is on its way. */
  loading(): boolean;
  /** The same, and what is shown is still the page before. */
  leaving(): boolean;
  /** Counts the page that has come as loaded, since it waits for something else. */
  settle(): void;
  /** Rejects with a `NavigationError`. */
  load(address: string): Promise<void>;
  stop(): void;
  /** Leaves what is there for an empty page. */
  clear(): void;
  /** The view's process has ended: loads what was there, or goes on with what was on its way. */
  recover(): Promise<void>;
  /** The same, but nothing is loaded again. */
  giveUp(): void;
  /** The view is gone: nothing will load any more. */
  end(): void;
  /** Whatever it was, and whoever started it. */
  onFinished(listener: () => void): Unsubscribe;
}

export function createNavigation(options: {
  /** Runs the work when the view is ready for pages, in the order of the calls. */
  readonly withView: (work: (view: View) => void) => void;
  /** How the app names what the view shows; empty for what counts as nothing. */
  readonly addressOf: (frame: Protocol.Page.Frame) => string;
  /** Answers where the view is to be sent for an address; rejects with a `NavigationError`. */
  readonly prepare: (view: View, address: string) => Promise<string>;
  /** Told where the view is being sent, and nothing when that is over. */
  readonly expect: (url: string | undefined) => void;
  readonly onListenerError: (error: unknown) => void;
}): Navigation {
  const { withView, onListenerError } = options;
  const finished = createSignal<[]>(onListenerError);
  let frame: Protocol.Page.Frame | undefined;
  let current: Load | undefined;
  let loadedId: string | undefined;
  let ended = false;
  const address = () => (frame ? options.addressOf(frame) : '');
  /** True if the document of the load is the one that the view shows, though not all of it has arrived. */
  const isShown = (load: Load) => frame !== undefined && load.loaderId === frame.loaderId;
  const leaving = () => current !== undefined && !isShown(current);

  function load(wanted: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const fail = (code: string) => reject(new NavigationError(code, wanted));
      begin({ address: wanted, finish: resolve, fail });
    });
  }

  function begin(next: Load): void {
    current?.fail(ABORTED);
    current = next;
    if (ended) fail(next, ABORTED);
    else withView((view) => void navigate(view, next));
  }

  async function navigate(view: View, load: Load): Promise<void> {
    if (load !== current) return;
    let url: string;
    try {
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
    // The answer can come while the page that is to be left still keeps the next one from beginning.
    void endEndlessScript(view.session, () => load !== current || frame?.loaderId !== before);
    const answer = await view.session.send('Page.navigate', { url }).catch(() => undefined);
    if (load !== current) return;
    const failure = answer ? answer.errorText : ABORTED;
    if (failure) return fail(load, failure.replace(/^net::/, ''));
    load.loaderId = answer?.loaderId ?? WITHIN_PAGE;
    if (load.loaderId === loadedId) settle();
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
        // A page can reload or redirect itself before it has loaded. The load then waits for its successor.
        if (current && isShown(current)) current.loaderId = event.frame.loaderId;
        frame = event.frame;
      });
      session.on('Page.navigatedWithinDocument', ({ frameId: id, url }) => {
        if (id !== frameId) return;
        if (frame) frame = { ...frame, url, urlFragment: '' };
        if (current?.loaderId === WITHIN_PAGE) settle();
      });
      session.on('Page.frameStoppedLoading', ({ frameId: id }) => {
        // The page has refused the move; nothing else tells of that.
        if (id === frameId && current?.loaderId === WITHIN_PAGE) settle();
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
        const wanted = isShown(current) ? address() : current.address;
        current = undefined;
        begin({ address: wanted, finish, fail });
      }
      // Else it goes on: what has no page yet gets a process of its own.
    },
    giveUp() {
      // A load that has no page yet gets a process of its own.
      if (current?.loaderId) fail(current, 'ERR_FAILED');
    },
    end() {
      ended = true;
      if (current) fail(current, ABORTED);
    },
    onFinished: finished.subscribe,
  };
}
