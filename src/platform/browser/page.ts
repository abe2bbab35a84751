import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import { describePageUrl } from '../../common/page-address.ts';
import type { PagePush } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import type {
  Page,
  PageBridgeOptions,
  PageRequestHandler,
  PermissionQuestion,
} from '../platform.ts';
import type { PageMessage } from './bridge-channel.ts';
import { createNavigation } from './navigation.ts';
import { createOwnPages } from './own-pages.ts';
import { installPageBridge, type PageBridge, type PageBridgeParts } from './page-bridge.ts';
import type { ProtocolSession } from './protocol.ts';
import type { ShellEvent } from './shell-channel.ts';
import type { ShellWindow } from './shell-window.ts';

const ZOOM_STEP = 1.2;

export interface PageOptions {
  /** Runs the work when the window stands, in the order of the calls. */
  readonly withWindow: (work: (window: ShellWindow) => void) => void;
  readonly opened: Promise<ShellWindow>;
  readonly browser: ProtocolSession;
  readonly bridge: PageBridgeOptions;
  readonly scripts: PageBridgeParts['scripts'];
  readonly movesWindow: boolean;
  readonly ownPagesDirectory: string;
  readonly handlerOf: (channel: string) => PageRequestHandler | undefined;
  readonly onMessage: (message: Exclude<PageMessage, { readonly type: 'request' }>) => void;
  readonly log: Log;
}

export interface OwnedPage {
  readonly page: Page;
  /** The window is gone, and the page with it. */
  end(): void;
}

/** The app's page in a window: one view, whatever it shows. */
export function createPage(options: PageOptions): OwnedPage {
  const { withWindow, opened, log } = options;
  const onListenerError = (error: unknown) =>
    log(`[platform] a page listener failed: ${describeError(error)}`);
  const newWindows = createSignal<[string]>(onListenerError);
  const zoomChanged = createSignal<[]>(onListenerError);
  const view = async () => (await opened).view;
  let destroyed = false;
  let bridge: PageBridge | undefined;
  let zoomLevel = 0;
  let allows: (question: PermissionQuestion) => boolean = () => false;

  const navigation = createNavigation({
    withView: (work) =>
      void prepared.then(
        ({ view }) => {
          if (!destroyed) work(view);
        },
        () => {},
      ),
    ownPages: createOwnPages(options.ownPagesDirectory),
    prepare: settleNotifications,
    onListenerError,
    onCrash(reloading) {
      const address = describePageUrl(navigation.address());
      log(
        `[platform] the page's process ended; ${reloading ? 'loading it again' : 'giving up'} ${address}`,
      );
    },
  });

  const page: Page = Object.freeze({
    get address() {
      return navigation.address();
    },
    get destroyed() {
      return destroyed;
    },
    get zoomLevel() {
      return zoomLevel;
    },
    load: navigation.load,
    stop: navigation.stop,
    push(declaration: PagePush<readonly unknown[]>, ...values: readonly unknown[]) {
      bridge?.document()?.push(declaration, ...values);
    },
    setZoomLevel(level: number) {
      zoomLevel = level;
      withWindow((window) => void window.call('setZoom', ZOOM_STEP ** level).catch(() => {}));
    },
    onZoomChanged: zoomChanged.subscribe,
    onLoadFinished: navigation.onFinished,
    async clearHttpCache() {
      await (await view()).send('Network.clearBrowserCache');
    },
    async eraseStoredData() {
      const everything = { origin: '*', storageTypes: 'all' };
      await (await view()).send('Storage.clearDataForOrigin', everything);
      await page.clearHttpCache();
    },
    async cookies(address: string) {
      return (await (await view()).send('Network.getCookies', { urls: [address] })).cookies;
    },
    async removeCookie(address: string, name: string) {
      await (await view()).send('Network.deleteCookies', { url: address, name });
    },
    onNavigation: navigation.onPageMove,
    onNewWindow: newWindows.subscribe,
    setPermissionPolicy(policy: (question: PermissionQuestion) => boolean) {
      allows = policy;
    },
  });

  /**
   * A page must not begin before all of this is answered: the browser starts a load at once, but
   * what concerns scripts waits for the view's process, and the first page would go without them.
   */
  const prepared = opened.then(async (window) => {
    const { view, viewFrameId } = window;
    view.on('Page.javascriptDialogOpening', (dialog) => {
      if (bridge?.begin(dialog)) return;
      // Nobody sees the page's own dialogs; its waiting scripts go on. A page may always be left.
      const accept = dialog.type === 'beforeunload' || dialog.type === 'alert';
      view.tell('Page.handleJavaScriptDialog', { accept });
    });
    window.onEvent((event) => hear(event, window));
    bridge = installPageBridge({
      ...options,
      view,
      frameId: viewFrameId,
      page,
      options: options.bridge,
    });
    await Promise.all([
      view.send('Page.enable'),
      view.send('Runtime.enable'),
      view.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      navigation.follow(view, viewFrameId),
      bridge.installed,
    ]);
    return window;
  });
  // Who waits for it hears of a failure; with the window the page ends too.
  prepared.catch(() => {});

  function hear(event: ShellEvent, window: ShellWindow): void {
    if (event.type === 'new-window') newWindows.emit(event.address);
    else if (event.type === 'permission') {
      const allowed = allows(permissionQuestion(event.permission, event.address));
      void window.call('answerPermission', event.question, allowed).catch(() => {});
    } else if (event.type === 'zoom') {
      const level = Math.log(event.factor) / Math.log(ZOOM_STEP);
      if (Math.abs(level - zoomLevel) < 0.01) return;
      zoomLevel = level;
      zoomChanged.emit();
    }
  }

  /** The browser names the asking origin, not the frame. */
  function permissionQuestion(permission: string, asking: string): PermissionQuestion {
    const { address } = page;
    const mainFrame = URL.canParse(address) && new URL(address).origin === new URL(asking).origin;
    const question = { address: mainFrame ? address : asking, mainFrame, mediaTypes: undefined };
    if (permission === 'clipboardSanitizedWrite')
      return { ...question, permission: 'clipboard-write' };
    // For a camera the browser never asks: the shell page may not use one.
    if (permission === 'media') return { ...question, permission, mediaTypes: ['audio'] };
    return { ...question, permission: 'other' };
  }

  /** The one permission that the browser does not ask about when a page wants it. */
  function settleNotifications(address: string): void {
    const allowed = allows({
      permission: 'notifications',
      address,
      mainFrame: true,
      mediaTypes: undefined,
    });
    if (!address.startsWith('http')) return;
    options.browser.tell('Browser.setPermission', {
      permission: { name: 'notifications' },
      setting: allowed ? 'granted' : 'denied',
      origin: new URL(address).origin,
    });
  }

  return {
    page,
    end() {
      destroyed = true;
      navigation.end();
    },
  };
}
