import { setTimeout as sleep } from 'node:timers/promises';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PagePush } from '../../common/page-channel.ts';
import { createSignal } from '../../common/signal.ts';
import {
  type ConsoleError,
  type Download,
  type LostProcess,
  NavigationError,
  type Page,
  type PageBridgeOptions,
  type PageRequestHandler,
  type PermissionRequest,
  type ProcessLoss,
} from '../platform.ts';
import type { PageMessage, Shortcuts } from './bridge-channel.ts';
import type { ConnectedPage } from './documents.ts';
import type { Downloads } from './downloads.ts';
import { endEndlessScript } from './endless-script.ts';
import { followFrames } from './frames.ts';
import type { WindowKeyboard } from './keyboard/window-keyboard.ts';
import type { AppLanguage } from './language.ts';
import { createNavigation } from './navigation.ts';
import { VIEW_PATH } from './outer-server.ts';
import { createOwnPages } from './own-pages.ts';
import { installPageBridge, type PageBridge, type PageBridgeDependencies } from './page-bridge.ts';
import { createPageCommands } from './page-commands.ts';
import { createPageDialogs } from './page-dialogs.ts';
import { createPageNetwork } from './page-network.ts';
import type { ProtocolConnection, ProtocolSession } from './protocol.ts';
import { restoreSessionCookies } from './session-cookies.ts';
import type { BrowserProcess } from './start/browser-process.ts';
import type { TemporaryUrls } from './temporary-urls.ts';
import type { View } from './view.ts';

const ZOOM_FACTOR_PER_LEVEL = 1.2;
/** Timeout for a page to start, so that one that hangs can still be left. */
const START_TIMEOUT_MS = 2000;
/** Change for one menu command or one notch of the wheel, and the limit in both directions. */
const ZOOM_LEVEL = { step: 0.5, limit: 3 };

/** Dependencies that all pages of the app share. */
export interface PageContext {
  readonly connection: ProtocolConnection;
  readonly onNetworkLost: BrowserProcess['onNetworkLost'];
  readonly scripts: PageBridgeDependencies['scripts'];
  readonly ownPagesDirectory: string;
  readonly handlerOf: (channel: string) => PageRequestHandler | undefined;
  readonly files: {
    readonly port: () => number;
    readonly createTemporaryUrl: TemporaryUrls['create'];
  };
  readonly downloads: Downloads;
  readonly onProcessLost: (loss: LostProcess) => void;
  readonly log: Log;
}

export interface PageOptions extends PageContext {
  readonly view: Promise<View>;
  readonly keyboard: WindowKeyboard;
  readonly bridge: PageBridgeOptions;
  /**
   * Origin of the page that the view is for. The app's own pages before it are shown under the same
   * origin, so that it starts in a renderer process that is already running.
   */
  readonly pageOrigin?: string | undefined;
  /** Language of the dialogs over the page. */
  readonly language: AppLanguage;
  readonly movesWindow: boolean;
  readonly shortcuts: Shortcuts | undefined;
  /** Called with what the page or one of its frames reports about the user. */
  readonly onMessage: (message: PageMessage, document: ConnectedPage) => void;
}

export interface OwnedPage {
  readonly page: Page;
  /** Call when the view is closed. */
  end(): void;
}

/** Creates a page of the app in a view: the agent's page, or one of the app's own. */
export function createPage(options: PageOptions): OwnedPage {
  const { view: opening, log } = options;
  const onListenerError = (error: unknown) =>
    log(`[platform] a page listener failed: ${describeError(error)}`);
  const newWindows = createSignal<[string]>(onListenerError);
  const zoomChanged = createSignal<[]>(onListenerError);
  const crashed = createSignal<[ProcessLoss]>(onListenerError);
  const consoleErrors = createSignal<[ConsoleError]>(onListenerError);
  const downloads = createSignal<[Download]>(onListenerError);
  const ownPages = createOwnPages(options.ownPagesDirectory);
  const network = createPageNetwork(ownPages, options.files.port, newWindows.emit, onListenerError);
  let destroyed = false;
  let bridge: PageBridge | undefined;
  /**
   * True when a server's page has been loaded. From then on, the app's own pages have their own
   * origin again.
   */
  let hasServedPage = false;
  let zoomLevel = 0;
  let allows: (question: PermissionRequest) => boolean = () => false;

  const navigation = createNavigation({
    withView: (work) => withView(prepared, work),
    addressOf(frame) {
      const { url, unreachableUrl } = frame;
      const isBlank =
        unreachableUrl !== undefined ||
        /^about:/.test(url) ||
        URL.parse(url)?.pathname.startsWith(VIEW_PATH);
      return isBlank ? '' : ownPages.addressOf(frame);
    },
    // A page that starts waits for its data in a dialog. If it is left meanwhile, the browser crashes
    // some seconds later. Its scripts only respond after that.
    untilStarted: ({ session }, arrived) =>
      Promise.race([
        arrived.then(() => session.send('Runtime.evaluate', { expression: '0' })).catch(() => {}),
        sleep(START_TIMEOUT_MS, undefined, { ref: false }),
      ]),
    async prepare(view, address) {
      const url = ownPages.admit(address, hasServedPage ? undefined : options.pageOrigin);
      if (url === undefined) throw new NavigationError('ERR_FILE_NOT_FOUND', address);
      if (!URL.canParse(url)) throw new NavigationError('ERR_INVALID_URL', address);
      const isServed = url === address;
      const { origin } = new URL(url);
      hasServedPage ||= isServed;
      if (isServed) setNotificationPermission(address);
      // Errors here mean that the window is being closed, and then the load fails, too.
      await Promise.allSettled([
        isServed && view.call('keepCookies', origin),
        (isServed || origin === options.pageOrigin) && removeServiceWorkers(view.session, url),
      ]);
      return url;
    },
    expect: network.expect,
    onListenerError,
  });

  const dialogs = createPageDialogs({
    language: options.language,
    siteOf: () => '',
    handle: (dialog) => bridge?.handleStartRequest(dialog) ?? false,
    isStaying: () => !navigation.leaving(),
    takesFocus: () => true,
    onChanged() {
      // The page does not continue loading while it waits for the user, so the load ends here.
      if (dialogs.open()) navigation.settle();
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
    get zoomFactor() {
      return ZOOM_FACTOR_PER_LEVEL ** zoomLevel;
    },
    load(address: string) {
      dialogs.dismiss();
      return finishLoad(navigation.load(address));
    },
    stop: navigation.stop,
    reload() {
      dialogs.dismiss();
      // The user waits for the next page, not for the current one.
      if (navigation.leaving()) void navigation.recover();
      // The address of an own page works for one load only.
      else if (page.address.startsWith('file:')) void page.load(page.address).catch(() => {});
      else {
        const { address } = page;
        withView(prepared, async (view) => {
          await endEndlessScript(view.session);
          // Meanwhile the app may have loaded another page.
          if (!navigation.leaving() && page.address === address) view.tell('reload');
        });
      }
    },
    recover: () => finishLoad(navigation.recover()),
    ...createPageCommands(options, dialogs),
    push(declaration: PagePush<readonly unknown[]>, ...values: readonly unknown[]) {
      bridge?.document()?.push(declaration, ...values);
    },
    zoom(change: 'in' | 'out' | 'reset') {
      const { step, limit } = ZOOM_LEVEL;
      const level = zoomLevel + { in: step, out: -step, reset: -zoomLevel }[change];
      page.setZoomLevel(Math.min(Math.max(level, -limit), limit));
    },
    setZoomLevel(level: number) {
      const changed = level !== zoomLevel;
      zoomLevel = level;
      // Also without a change, because the browser may have zoomed the view by itself.
      withView(opening, (view) => view.tell('setZoom', page.zoomFactor));
      if (changed) zoomChanged.emit();
    },
    onZoomChanged: zoomChanged.subscribe,
    onLoadFinished: navigation.onFinished,
    onLoadFailed: network.onLoadFailed,
    onCrashed: crashed.subscribe,
    onConsoleError: consoleErrors.subscribe,
    onDownload: downloads.subscribe,
    onNavigation: network.onPageNavigation,
    onNewWindow: newWindows.subscribe,
    setPermissionPolicy(policy: (question: PermissionRequest) => boolean) {
      allows = policy;
    },
  });

  /**
   * Resolves when the view is ready to load pages. The browser starts a load at once, but registers
   * scripts only when the renderer process responds. So an earlier load would run without the app's
   * scripts.
   */
  const prepared = opening.then(async (view) => {
    const { session, frameId } = view;
    dialogs.follow(view);
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === frameId) ownPages.addDocument(frame);
      // Checked while the page is still loading, too, because some pages never finish loading.
      if (frame.id !== frameId || navigation.leaving()) return;
      const { url, unreachableUrl } = frame;
      // A frame can replace the page after a click. Addresses that need no network, such as
      // "blob:", pass no filter, so the app's page is loaded again.
      if (page.address && !/^https?:/.test(unreachableUrl ?? url)) page.recover().catch(() => {});
      // Closes the browser's error page.
      else if (unreachableUrl) navigation.clear();
    });
    view.onCrashed((loss) => {
      const { address } = page;
      options.onProcessLost({ type: 'page', ...loss, address, guest: false });
      crashed.emit(loss);
    });
    const reportError = (level: string, text: string, source?: string) => {
      if (level === 'error') consoleErrors.emit({ text, source: source || page.address });
    };
    session.on('Console.messageAdded', ({ message }) =>
      reportError(message.level, message.text, message.url),
    );
    session.on('Log.entryAdded', ({ entry }) => reportError(entry.level, entry.text, entry.url));
    const frames = followFrames(options.connection, view, options.scripts.privateWorld, {
      appPage: { shortcuts: options.shortcuts },
      onMessage(message, frame) {
        if (message.type !== 'request' && message.type !== 'file')
          options.onMessage(message, frame);
      },
    });
    options.keyboard.addView(view, frames);
    view.onEvent((event) => {
      if (event.type === 'permission') {
        // The listeners for downloads decide about them.
        const allowed =
          event.permission === 'download' ||
          allows(permissionQuestion(event.permission, event.address));
        view.tell('answerPermission', event.question, allowed);
      } else if (event.type === 'new-window' && frames.mayOpen(event.address)) {
        newWindows.emit(event.address);
      }
    });
    navigation.follow(view);
    restoreSessionCookies({
      session,
      address: navigation.address,
      onLoaded: navigation.onFinished,
      onNetworkLost: options.onNetworkLost,
    });
    bridge = installPageBridge({
      ...options,
      view,
      page,
      options: options.bridge,
      createTemporaryUrl: options.files.createTemporaryUrl,
      onMessage(message, document) {
        if (message.type === 'error') reportError('error', message.text, message.source);
        else options.onMessage(message, document);
      },
    });
    const isOwnDownload = (id: string, address: string) =>
      id === frameId ||
      // Many pages start a download in a hidden frame.
      (frames.has(id) && URL.parse(address)?.origin === URL.parse(page.address)?.origin);
    void session.ended.then(options.downloads.subscribe(isOwnDownload, downloads.emit));
    await Promise.all([
      session.send('Page.enable'),
      session.send('Log.enable'),
      // This reports logs as text. `Runtime.enable` would keep the logged objects in memory.
      session.send('Console.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      network.follow(view),
      frames.installed,
      bridge.installed,
    ]);
    return view;
  });
  // Callers that wait for it handle the error.
  prepared.catch(() => {});

  async function finishLoad(loading: Promise<void>): Promise<void> {
    await loading.catch((error) => {
      if (!navigation.loading() && error.code !== 'ERR_ABORTED') navigation.clear();
      throw error;
    });
    // The user must not go back to a page that the app has replaced, such as the sign-in page.
    withView(opening, ({ session }) => session.tell('Page.resetNavigationHistory'));
  }

  function withView(ready: Promise<View>, work: (view: View) => void): void {
    ready.then(
      (view) => {
        if (!destroyed) work(view);
      },
      () => {},
    );
  }

  /** The browser reports the origin that asks, not the frame. */
  function permissionQuestion(permission: string, requestingOrigin: string): PermissionRequest {
    const { address } = page;
    const mainFrame =
      URL.canParse(address) && new URL(address).origin === new URL(requestingOrigin).origin;
    const question = {
      address: mainFrame ? address : requestingOrigin,
      mainFrame,
      mediaTypes: undefined,
    };
    if (permission === 'clipboardSanitizedWrite')
      return { ...question, permission: 'clipboard-write' };
    // "media" never means a camera, because the outer page may not use one.
    if (permission === 'media') return { ...question, permission, mediaTypes: ['audio'] };
    return { ...question, permission: 'other' };
  }

  /**
   * Sets this permission in advance, because the browser does not ask the app when a page requests
   * it.
   */
  function setNotificationPermission(address: string): void {
    const allowed = allows({
      permission: 'notifications',
      address,
      mainFrame: true,
      mediaTypes: undefined,
    });
    options.connection.browser.tell('Browser.setPermission', {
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

/**
 * A service worker of an earlier page could respond instead of the server, and read secrets in the
 * address.
 */
async function removeServiceWorkers(view: ProtocolSession, address: string): Promise<void> {
  const { origin } = new URL(address);
  const workers = { origin, storageTypes: 'service_workers' };
  await view.send('Storage.clearDataForOrigin', workers);
}
