import {
  DESKTOP_BROWSER_IPC,
  type WebViewCommand,
  type WebViewState,
  webViewChanged,
  webViewRequests,
} from '../../browser/guests/page-api.ts';
import type { PageChannel } from '../../common/page-channel.ts';
import type { GuestPosition } from '../../platform/platform.ts';
import { measureGuestPosition } from './guest-position.ts';
import { watchLayout } from './layout.ts';

/**
 * The `<webview>` element, which shows a website in the agent's page. Add it to the document with
 * the partition and the first address of a lease. A "change" event reports new property values.
 */
export interface WebViewElement extends HTMLElement {
  partition: string;
  src: string;

  /** Address of the website, or empty before the first load. `title` is its title, too. */
  readonly address: string;
  readonly loading: boolean;
  /** True if the website's process has ended. Any load starts it again. */
  readonly crashed: boolean;

  /** Rejects if the address does not load. */
  load(address: string): Promise<void>;
  back(): Promise<void>;
  forward(): Promise<void>;
  reload(): Promise<void>;
  stop(): Promise<void>;
}

interface ShownView {
  readonly lease: string;
  /** Resolves when the website can be shown. Rejects if the app refuses it. */
  readonly attached: Promise<void>;
  ready: boolean;
  state: WebViewState;
  position: GuestPosition | null;
}

const TAG = 'webview';
/** Default size of a frame. The page's own styles have priority. */
const STYLE = `:where(${TAG}) { display: inline-block; width: 300px; height: 150px; }`;
const EMPTY: WebViewState = { address: '', title: '', loading: false, crashed: false };

/**
 * Defines the `<webview>` element. Call before the page's own scripts run. Only the running agent's
 * page may show websites in it.
 */
export function installWebViews(channel: PageChannel): void {
  const shown = new Map<Element, ShownView>();
  let following = false;
  const stateOf = (element: Element) => shown.get(element)?.state ?? EMPTY;

  /** Returns the lease of the element's website, when it is attached. */
  async function leaseOf(element: Element): Promise<string> {
    syncElements();
    const view = shown.get(element);
    if (!view) throw new Error('The web view is not in the page.');
    await view.attached;
    return view.lease;
  }
  async function runCommand(element: Element, step: WebViewCommand): Promise<void> {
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
      return runCommand(this, 'back');
    }
    forward() {
      return runCommand(this, 'forward');
    }
    reload() {
      return runCommand(this, 'reload');
    }
    stop() {
      return runCommand(this, 'stop');
    }
  }
  // TypeScript does not allow a class to replace this property of all elements.
  Object.defineProperty(WebView.prototype, 'title', {
    get(this: Element) {
      return stateOf(this).title;
    },
  });
  const { createElement } = document;
  document.createElement = (name: string, options?: ElementCreationOptions) =>
    upgrade(createElement.call(document, name, options));

  /** Gives the element its methods. A custom element would need a hyphen in its name. */
  function upgrade<Kind extends Element>(element: Kind): Kind {
    if (element.localName === TAG && !(element instanceof WebView)) {
      Object.setPrototypeOf(element, WebView.prototype);
    }
    return element;
  }

  /** Attaches new elements of the document, and releases removed ones. */
  function syncElements(): void {
    for (const element of document.getElementsByTagName(TAG)) {
      upgrade(element);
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
    if (!following) watchLayout(reportPositions);
    following = true;
    const attached = channel.request(webViewRequests.attach, source, partition);
    const view: ShownView = { lease, attached, ready: false, state: EMPTY, position: null };
    shown.set(element, view);
    attached.then(
      () => {
        view.ready = true;
        reportPositions();
      },
      (error: unknown) => console.error('[Orvane AI] a web view has no page', error),
    );
  }

  /** Reports the elements' positions to the app. Returns true if one has changed. */
  function reportPositions(): boolean {
    let moved = false;
    for (const [element, view] of shown) {
      if (!view.ready) continue;
      const measured = measureGuestPosition(element, view.position);
      // Hides a crashed page, because the browser would show its own error symbol.
      const position =
        measured && view.state.crashed ? { ...measured, visibleParts: [] } : measured;
      if (JSON.stringify(position) === JSON.stringify(view.position)) continue;
      moved = true;
      view.position = position;
      void channel.request(webViewRequests.place, view.lease, position).catch(() => {});
    }
    return moved;
  }

  channel.subscribe(webViewChanged, (lease, state) => {
    for (const [element, view] of shown) {
      if (view.lease !== lease) continue;
      view.state = state;
      reportPositions();
      element.dispatchEvent(new Event('change'));
    }
  });
  const style = new CSSStyleSheet();
  style.replaceSync(STYLE);
  document.adoptedStyleSheets.push(style);
  new MutationObserver(syncElements).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['src', 'partition'],
  });
}
