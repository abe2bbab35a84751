import {
  DESKTOP_BROWSER_IPC,
  type WebViewCommand,
  type WebViewState,
  webViewChanged,
  webViewRequests,
} from '../../browser/guests/channels.ts';
import type { PageChannel } from '../../common/page-channel.ts';
import type { GuestPosition } from '../../platform/platform.ts';
import { measureGuestPosition } from './guest-position.ts';
import { watchLayout } from './layout.ts';

/**
 * The page's `<webview>`: a web page of its own in the page. It joins the document with the partition
 * and the first address of a lease, and is steered by its methods from then on. Its "change" event
 * tells that one of its properties has changed.
 */
export interface WebViewElement extends HTMLElement {
  partition: string;
  src: string;

  /** Of the page in it; empty before the first load. The title is that page's too. */
  readonly address: string;
  readonly loading: boolean;
  /** The page in it has ended; any load brings it back. */
  readonly crashed: boolean;

  /** Rejects when the address does not load. */
  load(address: string): Promise<void>;
  back(): Promise<void>;
  forward(): Promise<void>;
  reload(): Promise<void>;
  stop(): Promise<void>;
}

interface ShownView {
  readonly lease: string;
  /** Rejects when the app gives it no page. */
  readonly attached: Promise<void>;
  ready: boolean;
  state: WebViewState;
  place: GuestPosition | null;
}

const TAG = 'webview';
/** As large as a frame is. Whatever the page itself says of it counts more. */
const STYLE = `:where(${TAG}) { display: inline-block; width: 300px; height: 150px; }`;
const EMPTY: WebViewState = { address: '', title: '', loading: false, crashed: false };

/** Before the page's own scripts. Only the page of the running agent gets anything to show in them. */
export function installWebViews(channel: PageChannel): void {
  const shown = new Map<Element, ShownView>();
  let following = false;
  const stateOf = (element: Element) => shown.get(element)?.state ?? EMPTY;

  /** The lease of its guest, once that is there. */
  async function leaseOf(element: Element): Promise<string> {
    follow();
    const view = shown.get(element);
    if (!view) throw new Error('The web view is not in the page.');
    await view.attached;
    return view.lease;
  }
  async function take(element: Element, step: WebViewCommand): Promise<void> {
    await channel.request(webViewRequests.step, await leaseOf(element), step);
  }

  class WebView extends HTMLElement implements Omit<WebViewElement, 'title'> {
    get partition() {
      return this.getAttribute('partition') ?? '';
    }
    set partition(name) {
      this.setAttribute('partition', name);
    }
    get src() {
      return this.getAttribute('src') ?? '';
    }
    set src(address) {
      this.setAttribute('src', address);
    }
    get address() {
      return stateOf(this).address;
    }
    get loading() {
      return stateOf(this).loading;
    }
    get crashed() {
      return stateOf(this).crashed;
    }
    async load(address: string) {
      await channel.request(webViewRequests.load, await leaseOf(this), address);
    }
    back() {
      return take(this, 'back');
    }
    forward() {
      return take(this, 'forward');
    }
    reload() {
      return take(this, 'reload');
    }
    stop() {
      return take(this, 'stop');
    }
  }
  // Every element has one, which a class cannot replace in TypeScript.
  Object.defineProperty(WebView.prototype, 'title', {
    get(this: Element) {
      return stateOf(this).title;
    },
  });
  const { createElement } = document;
  document.createElement = (name: string, options?: ElementCreationOptions) =>
    dress(createElement.call(document, name, options));

  /** The browser knows no such tag, and custom elements need another name. */
  function dress<Kind extends Element>(element: Kind): Kind {
    if (element.localName === TAG && !(element instanceof WebView)) {
      Object.setPrototypeOf(element, WebView.prototype);
    }
    return element;
  }

  /** What has come into the document, and what has left it. */
  function follow(): void {
    for (const element of document.getElementsByTagName(TAG)) {
      dress(element);
      if (!shown.has(element)) show(element);
    }
    for (const [element, { lease }] of shown) {
      if (element.isConnected) continue;
      shown.delete(element);
      void channel.request(DESKTOP_BROWSER_IPC.release, lease).catch(() => {});
    }
  }

  function show(element: Element): void {
    const source = element.getAttribute('src') ?? '';
    const partition = element.getAttribute('partition') ?? '';
    const [, lease] = source.split('#');
    if (!lease || partition === '') return;
    if (!following) watchLayout(place);
    following = true;
    const attached = channel.request(webViewRequests.attach, source, partition);
    const view: ShownView = { lease, attached, ready: false, state: EMPTY, place: null };
    shown.set(element, view);
    attached.then(
      () => {
        view.ready = true;
        place();
      },
      (error: unknown) => console.error('[Orvane AI] a web view has no page', error),
    );
  }

  /** Answers whether any has moved. */
  function place(): boolean {
    let moved = false;
    for (const [element, view] of shown) {
      if (!view.ready) continue;
      const measured = measureGuestPosition(element, view.place);
      // The browser has nothing to show then but a sign of its own.
      const place = measured && view.state.crashed ? { ...measured, seen: [] } : measured;
      if (JSON.stringify(place) === JSON.stringify(view.place)) continue;
      moved = true;
      view.place = place;
      void channel.request(webViewRequests.place, view.lease, place).catch(() => {});
    }
    return moved;
  }

  channel.subscribe(webViewChanged, (lease, state) => {
    for (const [element, view] of shown) {
      if (view.lease !== lease) continue;
      view.state = state;
      place();
      element.dispatchEvent(new Event('change'));
    }
  });
  const style = new CSSStyleSheet();
  style.replaceSync(STYLE);
  document.adoptedStyleSheets.push(style);
  new MutationObserver(follow).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['src', 'partition'],
  });
}
