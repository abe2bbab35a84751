import { setTimeout as sleep } from 'node:timers/promises';
import type { Deadline } from '../../common/deadline.ts';
import { describeError } from '../../common/errors.ts';
import type { KeyPress } from '../../common/keys.ts';
import type { Log } from '../../common/log.ts';
import type { SeparateClipboard } from '../../common/separate-clipboard.ts';
import { createSignal } from '../../common/signal.ts';
import { withTimeout } from '../../common/with-timeout.ts';
import {
  type BlockedPageAction,
  type Bounds,
  type CaptureOptions,
  type DevTools,
  type Guest,
  type GuestPosition,
  type GuestRequest,
  type LostProcess,
  NavigationError,
  type Page,
  type RequestFilter,
} from '../platform.ts';
import type { PageMessage } from './bridge-channel.ts';
import { type ConnectedPage, followDocuments, UNTRUSTED_PAGE_OPTIONS } from './documents.ts';
import { endEndlessScript } from './endless-script.ts';
import { followFrames } from './frames.ts';
import { sendKeyPress } from './keyboard/send-key-press.ts';
import type { InputOptions } from './keyboard/window-input.ts';
import type { WindowKeyboard } from './keyboard/window-keyboard.ts';
import type { AppLanguage } from './language.ts';
import { createNavigation } from './navigation.ts';
import type { ViewPosition } from './outer-channel.ts';
import { VIEW_ADDRESS } from './outer-server.ts';
import { createPageDialogs } from './page-dialogs.ts';
import type { ProtocolConnection } from './protocol.ts';
import type { View } from './view.ts';

/** A page that hangs is never drawn, and its screenshot would never arrive. */
const CAPTURE_TIMEOUT_MS = 10_000;
/** Time for a step through the history to be reported, which takes long on a busy computer. */
const HISTORY_STEP_TIMEOUT_MS = 2000;
/**
 * Timeout for the last check before an input, because the page has borrowed the focus meanwhile.
 */
const LAST_CHECK_TIMEOUT = {
  milliseconds: 1000,
  exceeded: () => new Error('The page does not respond.'),
};
const ALLOWED_ADDRESS = /^(https?:\/\/|about:blank)/i;

export interface GuestDependencies {
  readonly view: View;
  readonly connection: ProtocolConnection;
  readonly keyboard: WindowKeyboard;
  readonly filter: RequestFilter;
  readonly privateWorld: string;
  /** Language of the dialogs over the page. */
  readonly language: AppLanguage;
  /** The window's page, which decides the guest's position. */
  readonly page: Pick<Page, 'zoomFactor' | 'onZoomChanged'>;
  readonly onMessage: (message: PageMessage, document: ConnectedPage) => void;
  readonly onProcessLost: (loss: LostProcess) => void;
  readonly log: Log;
}

/** Creates a guest: an untrusted web page in a view. */
export async function createGuest(dependencies: GuestDependencies): Promise<Guest> {
  const { view, connection, keyboard, log } = dependencies;
  const { session, frameId } = view;
  const onListenerError = (error: unknown) =>
    log(`[platform] a guest's listener failed: ${describeError(error)}`);
  const changed = createSignal<[]>(onListenerError);
  const navigated = createSignal<[]>(onListenerError);
  const blockedRequests =
    createSignal<[GuestRequest & { readonly reason: string }]>(onListenerError);
  const newWindows = createSignal<[string]>(onListenerError);
  const blockedActions = createSignal<[BlockedPageAction]>(onListenerError);
  const crashed = createSignal<[]>(onListenerError);
  const closed = createSignal<[]>(onListenerError);
  let title = '';
  let loading = false;
  let destroyed = false;
  let position: GuestPosition | undefined;

  const navigation = createNavigation({
    withView: (work) => work(view),
    addressOf: ({ url, urlFragment = '', unreachableUrl }) =>
      url.startsWith(VIEW_ADDRESS) ? '' : (unreachableUrl ?? url + urlFragment),
    async prepare(_view, address) {
      if (!ALLOWED_ADDRESS.test(address) || !URL.canParse(address)) {
        throw new NavigationError('ERR_INVALID_URL', address);
      }
      await dialogs.leave();
      return address;
    },
    expect() {},
    onListenerError,
  });

  const hostOf = (address: string) => URL.parse(address)?.host;
  const dialogs = createPageDialogs({
    language: dependencies.language,
    siteOf: (address) => hostOf(address) || hostOf(navigation.address()) || 'about:blank',
    isStaying: () => !navigation.leaving(),
    // A user who writes to the agent must not close the dialog with the next key.
    takesFocus: () => keyboard.isUsers(view),
    onDismissed({ type, message }) {
      if (type !== 'beforeunload') blockedActions.emit({ type, text: message });
    },
    onChanged() {
      // The agent may wait for the page, and must not wait for the user.
      if (dialogs.open()) navigation.settle();
      changed.emit();
    },
  });

  function follow(): void {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== frameId) return;
      title = '';
      navigated.emit();
      changed.emit();
    });
    session.on('Page.navigatedWithinDocument', changed.emit);
    let loads = 0;
    const setLoading = (now: boolean) => {
      if (loading === now) return;
      loading = now;
      changed.emit();
    };
    session.on('Page.frameStartedLoading', (event) => {
      if (event.frameId !== frameId) return;
      loads += 1;
      setLoading(true);
    });
    session.on('Page.frameStoppedLoading', async (event) => {
      if (event.frameId !== frameId) return;
      const load = loads;
      await updateTitle();
      if (load === loads) setLoading(false);
    });
    view.onCrashed((loss) => {
      dependencies.onProcessLost({
        type: 'page',
        ...loss,
        address: navigation.address(),
        guest: true,
      });
      navigation.giveUp();
      crashed.emit();
    });
    const unsubscribe = navigation.onFinished(() => {
      // Removes the empty page with which the view started from its history.
      session.tell('Page.resetNavigationHistory');
      unsubscribe();
    });
    view.onEvent((event) => {
      if (event.type === 'permission') {
        view.tell('answerPermission', event.question, false);
        const { permission, address } = event;
        if (permission === 'download') blockedActions.emit({ type: permission, address });
      } else if (event.type === 'new-window') newWindows.emit(event.address);
      else if (event.type === 'refusal') blockedRequests.emit(event);
    });
    void session.ended.then(() => {
      destroyed = true;
      navigation.end();
      closed.emit();
    });
  }

  /** Asks the browser for the title, because the page itself may report it late. */
  async function updateTitle(): Promise<void> {
    if (title || navigation.address() === '') return;
    const target = { targetId: frameId };
    const result = await connection.browser
      .send('Target.getTargetInfo', target)
      .catch(() => undefined);
    title ||= result?.targetInfo.title ?? '';
  }

  /**
   * Call before the page is left in any other way than by `navigation.load`, which does the same.
   */
  async function leave(): Promise<void> {
    await dialogs.leave();
    await endEndlessScript(session);
  }

  async function goInHistory(steps: number): Promise<boolean> {
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
    const entry = entries[currentIndex + steps];
    if (!entry) return false;
    await leave();
    const started = new Promise<void>((resolve) => {
      const end = changed.subscribe(() => {
        end();
        resolve();
      });
    });
    await session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    // Otherwise the caller could take the current page for the requested one.
    await Promise.race([started, sleep(HISTORY_STEP_TIMEOUT_MS, undefined, { ref: false })]);
    return true;
  }

  function sendInput<Result>(
    send: () => Promise<Result>,
    options: InputOptions,
    lastCheck?: () => Promise<void>,
  ): Promise<Result> {
    const checkAndSend = async () => {
      if (lastCheck) await withTimeout(LAST_CHECK_TIMEOUT, lastCheck);
      options.deadline?.signal.throwIfAborted();
      return send();
    };
    return dialogs.during(() => keyboard.sendInput(view, checkAndSend, options));
  }

  async function openDevTools(): Promise<DevTools> {
    const own = await connection.attach(frameId);
    const ended = createSignal<[]>(onListenerError);
    void own.ended.then(ended.emit);
    return Object.freeze({
      send(method: string, parameters: object = {}, deadline?: Deadline) {
        const send = () => own.sendAny(method, parameters);
        const { type, key, clickCount } = Object(parameters);
        // "mousePressed" is the only mouse event that moves the focus. Later ones must not wait for
        // it.
        const clicks = type === 'mousePressed';
        const needsFocus = clicks || (method.startsWith('Input.') && !/^mouse/.test(type));
        if (method.startsWith('Input.')) keyboard.expectFocus();
        if (!needsFocus) return dialogs.during(send);
        return sendInput(send, { deadline, key, clicks, isUrgent: clickCount > 1 });
      },
      onEvent: own.onAny.bind(own),
      onClosed: ended.subscribe,
      close: () => own.detach(),
    });
  }

  async function capture({ area, scale = 1, type, quality }: CaptureOptions): Promise<Uint8Array> {
    const { cssVisualViewport, cssLayoutViewport } = await session.send('Page.getLayoutMetrics');
    const { offsetX, pageY, clientWidth: width, clientHeight: height } = cssVisualViewport;
    // Screenshots are measured from the left edge, also on a right-to-left page.
    const left = cssLayoutViewport.pageX + offsetX;
    const { x, y, ...size } = area ?? { x: 0, y: 0, width, height };
    const screenshot = session.send('Page.captureScreenshot', {
      format: type,
      ...(quality !== undefined && { quality }),
      clip: { x: x + left, y: y + pageY, ...size, scale },
    });
    const result = await Promise.race([
      screenshot,
      sleep(CAPTURE_TIMEOUT_MS, undefined, { ref: false }),
    ]);
    if (!result) throw new Error('The page gave no picture.');
    return Buffer.from(result.data, 'base64');
  }

  /** Clipboard of the agent, while the agent works with the page. */
  let clipboard: SeparateClipboard | undefined;
  let unsubscribeClipboard = () => {};
  const separateClipboard = () =>
    frames.run(
      'clipboard',
      `separateClipboard(${clipboard !== undefined}, ${JSON.stringify(clipboard?.text ?? '')})`,
    );

  function applyPosition(): void {
    // A dialog that covers the website also gets the keyboard.
    if (!position?.visibleParts.length || position.ignoresClicks) keyboard.leave(view);
    view.tell(
      'place',
      position ? toViewPosition(position, dependencies.page.zoomFactor) : { layer: 'behind' },
    );
  }

  navigation.follow(view);
  dialogs.follow(view);
  follow();
  const onMessage = (message: PageMessage, document: ConnectedPage) => {
    if (message.type === 'title') {
      title = message.title;
      changed.emit();
    } else if (message.type === 'program' || message.type === 'form') blockedActions.emit(message);
    else if (message.type === 'copied') clipboard?.copy(message.text);
    else dependencies.onMessage(message, document);
  };
  const frames = followFrames(connection, view, dependencies.privateWorld, { onMessage });
  keyboard.addView(view, frames);
  const documents = followDocuments({
    view,
    script: dependencies.privateWorld,
    options: UNTRUSTED_PAGE_OPTIONS,
    onMessage,
    log,
  });
  void session.ended.then(dependencies.page.onZoomChanged(applyPosition));
  void session.ended.then(() => unsubscribeClipboard());
  await Promise.all([
    session.send('Page.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    view.filter(dependencies.filter.script, dependencies.filter.facts),
    frames.installed,
    documents.installed,
  ]);

  return Object.freeze({
    get address() {
      return navigation.address();
    },
    get title() {
      return title;
    },
    get loading() {
      return loading && !dialogs.open();
    },
    get destroyed() {
      return destroyed;
    },
    async load(address: string) {
      try {
        await navigation.load(address);
        await updateTitle();
      } catch (error) {
        // Waits for the report of a blocked request, so that the caller knows the reason by then.
        await view.call('catchUp').catch(() => {});
        throw error;
      }
    },
    stop: navigation.stop,
    reload: () => void leave().then(() => view.tell('reload')),
    back: () => goInHistory(-1),
    forward: () => goInHistory(1),
    place(requested: GuestPosition | undefined) {
      position = requested;
      applyPosition();
    },
    focus: () => void keyboard.give(view),
    close: () => view.close(),

    async untilPause(isBeforeInput: boolean, signal: AbortSignal) {
      await Promise.race([keyboard.untilPause(view, isBeforeInput, signal), session.ended]);
    },
    press: (key: KeyPress, lastCheck?: () => Promise<void>, deadline?: Deadline) =>
      sendInput(() => sendKeyPress(session, key), { deadline, key: key.key }, lastCheck),
    setAgentClipboard(separate: SeparateClipboard | undefined) {
      unsubscribeClipboard();
      clipboard = separate;
      unsubscribeClipboard = clipboard?.onChanged(separateClipboard) ?? (() => {});
      // Without focus emulation, some pages close their menus between two clicks.
      void keyboard.setUsedByAgent(view, clipboard !== undefined);
      separateClipboard();
    },
    capture: (requested: CaptureOptions) => dialogs.during(() => capture(requested)),
    openDevTools,
    withoutDialogs: dialogs.during,

    onChanged: changed.subscribe,
    onNavigated: navigated.subscribe,
    onRefused: blockedRequests.subscribe,
    onNewWindow: newWindows.subscribe,
    onBlockedAction: blockedActions.subscribe,
    onCrashed: crashed.subscribe,
    onClosed: closed.subscribe,
  });
}

function toViewPosition(
  { bounds, visibleParts, ignoresClicks = false }: GuestPosition,
  zoom: number,
): ViewPosition {
  const inWindow = ({ x, y, width, height }: Bounds): Bounds => ({
    x: x * zoom,
    y: y * zoom,
    width: width * zoom,
    height: height * zoom,
  });
  return visibleParts.length === 0
    ? { layer: 'behind', bounds: inWindow(bounds) }
    : {
        layer: 'in',
        bounds: inWindow(bounds),
        visibleParts: visibleParts.map(inWindow),
        ignoresClicks,
      };
}
