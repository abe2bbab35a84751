import { setTimeout as sleep } from 'node:timers/promises';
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
import { followDocuments, type PageDocument, UNTRUSTED_PAGE_OPTIONS } from './documents.ts';
import { endEndlessScript } from './endless-script.ts';
import { followFrames } from './frames.ts';
import { createNavigation } from './navigation.ts';
import type { ViewPosition } from './outer-channel.ts';
import { VIEW_ADDRESS } from './outer-server.ts';
import { createPageDialogs } from './page-dialogs.ts';
import type { ProtocolConnection } from './protocol.ts';
import { sendKeyPress } from './send-key-press.ts';
import { reportKeyboardFocus, type View } from './view.ts';
import type { WindowInput } from './window-input.ts';

/** What is hidden or hangs is never drawn, and its picture would never come. */
const CAPTURE_LIMIT = 10_000;
/** A step through the history begins at once, but on a busy computer that is heard of later. */
const STEP_LIMIT = 2000;
/** The page has the keyboard meanwhile, and takes its input without that when it is slow. */
const LOOK_LIMIT = {
  milliseconds: 1000,
  exceeded: () => new Error('The page does not respond.'),
};
const ADDRESSES = /^(https?:\/\/|about:blank)/i;

export interface GuestDependencies {
  readonly view: View;
  readonly connection: ProtocolConnection;
  readonly input: WindowInput;
  readonly filter: RequestFilter;
  readonly privateWorld: string;
  /** Of what the app itself says over the page. */
  readonly language: string | undefined;
  /** Around it, which says where it belongs. */
  readonly page: Pick<Page, 'zoomFactor' | 'onZoomChanged'>;
  readonly pageHasKeyboard: () => boolean;
  readonly onMessage: (message: PageMessage, document: PageDocument) => void;
  readonly onProcessLost: (loss: LostProcess) => void;
  readonly log: Log;
}

/** A stranger's page in a view. */
export async function createGuest(parts: GuestDependencies): Promise<Guest> {
  const { view, connection, input, log } = parts;
  const { session, frameId } = view;
  const onListenerError = (error: unknown) =>
    log(`[platform] a guest's listener failed: ${describeError(error)}`);
  const changed = createSignal<[]>(onListenerError);
  const navigated = createSignal<[]>(onListenerError);
  const refused = createSignal<[GuestRequest & { readonly reason: string }]>(onListenerError);
  const newWindows = createSignal<[string]>(onListenerError);
  const blockedActions = createSignal<[BlockedPageAction]>(onListenerError);
  const crashed = createSignal<[]>(onListenerError);
  const closed = createSignal<[]>(onListenerError);
  let title = '';
  let loading = false;
  let destroyed = false;
  let place: GuestPosition | undefined;

  const navigation = createNavigation({
    withView: (work) => work(view),
    addressOf: ({ url, urlFragment = '', unreachableUrl }) =>
      url.startsWith(VIEW_ADDRESS) ? '' : (unreachableUrl ?? url + urlFragment),
    async prepare(_view, address) {
      if (!ADDRESSES.test(address) || !URL.canParse(address)) {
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
    language: parts.language,
    siteOf: (address) => hostOf(address) || hostOf(navigation.address()) || 'about:blank',
    stays: () => !navigation.leaving(),
    // Who writes to the agent must not answer it by mistake.
    takesKeyboard: () => !parts.pageHasKeyboard(),
    onUnanswered({ type, message }) {
      if (type !== 'beforeunload') blockedActions.emit({ type, text: message });
    },
    onChanged() {
      // Nobody who waits for the page must wait for the person.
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
      await learnTitle();
      if (load === loads) setLoading(false);
    });
    view.onCrashed((loss) => {
      parts.onProcessLost({ type: 'page', ...loss, address: navigation.address(), guest: true });
      navigation.giveUp();
      crashed.emit();
    });
    const forgetFirstPage = navigation.onFinished(() => {
      // Nothing leads back to the empty page with which the view began.
      session.tell('Page.resetNavigationHistory');
      forgetFirstPage();
    });
    view.onEvent((event) => {
      if (event.type === 'permission') {
        view.tell('answerPermission', event.question, false);
        const { permission, address } = event;
        if (permission === 'download') blockedActions.emit({ type: permission, address });
      } else if (event.type === 'new-window') newWindows.emit(event.address);
      else if (event.type === 'refusal') refused.emit(event);
    });
    void session.ended.then(() => {
      destroyed = true;
      navigation.end();
      closed.emit();
    });
  }

  /** The page's own word for it can come a moment after it has loaded. */
  async function learnTitle(): Promise<void> {
    if (title || navigation.address() === '') return;
    const target = { targetId: frameId };
    const answer = await connection.browser
      .send('Target.getTargetInfo', target)
      .catch(() => undefined);
    title ||= answer?.targetInfo.title ?? '';
  }

  /** By another way than a load, which sees to this by itself. */
  async function leave(): Promise<void> {
    await dialogs.leave();
    await endEndlessScript(session);
  }

  async function go(steps: number): Promise<boolean> {
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
    const entry = entries[currentIndex + steps];
    if (!entry) return false;
    await leave();
    const begun = new Promise<void>((resolve) => {
      const end = changed.subscribe(() => {
        end();
        resolve();
      });
    });
    await session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    // Else whoever looks next takes the page that is being left for the one that was asked for.
    await Promise.race([begun, sleep(STEP_LIMIT, undefined, { ref: false })]);
    return true;
  }

  function sendInput<Result>(
    send: () => Promise<Result>,
    lastLook: (() => Promise<void>) | undefined,
    key?: string,
    atOnce = false,
  ): Promise<Result> {
    const sendNow = async () => {
      if (lastLook) await withTimeout(LOOK_LIMIT, lastLook);
      return send();
    };
    const options = { document: documents.current(), key, atOnce };
    return dialogs.during(() => input.send(view, sendNow, options));
  }

  async function openDevTools(): Promise<DevTools> {
    const own = await connection.attach(frameId);
    const ended = createSignal<[]>(onListenerError);
    void own.ended.then(ended.emit);
    return Object.freeze({
      send(method: string, parameters: object = {}, signal?: AbortSignal) {
        const send = () => own.sendAny(method, parameters);
        const { type, key, clickCount } = Object(parameters);
        // Of the mouse's events only this one takes the keyboard. A button that is down must not wait for it.
        const needsKeyboard =
          type === 'mousePressed' || (method.startsWith('Input.') && !/^mouse/.test(type));
        const lastLook = async () => signal?.throwIfAborted();
        return needsKeyboard
          ? sendInput(send, lastLook, key, clickCount > 1)
          : dialogs.during(send);
      },
      onEvent: own.onAny.bind(own),
      onClosed: ended.subscribe,
      close: () => own.detach(),
    });
  }

  async function capture({ area, scale = 1, type, quality }: CaptureOptions): Promise<Uint8Array> {
    const { cssVisualViewport, cssLayoutViewport } = await session.send('Page.getLayoutMetrics');
    const { offsetX, pageY, clientWidth: width, clientHeight: height } = cssVisualViewport;
    // Pictures count from the left, also on a page that is read from the right.
    const left = cssLayoutViewport.pageX + offsetX;
    const { x, y, ...size } = area ?? { x: 0, y: 0, width, height };
    const picture = session.send('Page.captureScreenshot', {
      format: type,
      ...(quality !== undefined && { quality }),
      clip: { x: x + left, y: y + pageY, ...size, scale },
    });
    const answer = await Promise.race([picture, sleep(CAPTURE_LIMIT, undefined, { ref: false })]);
    if (!answer) throw new Error('The page gave no picture.');
    return Buffer.from(answer.data, 'base64');
  }

  /** Present while the program works with the page. */
  let clipboard: SeparateClipboard | undefined;
  let stopFollowingClipboard = () => {};
  const separateClipboard = () =>
    frames.run(
      `separateClipboard(${clipboard !== undefined}, ${JSON.stringify(clipboard?.text ?? '')})`,
    );

  function takePlace(): void {
    view.tell('place', place ? viewPlace(place, parts.page.zoomFactor) : { layer: 'behind' });
  }

  navigation.follow(view);
  dialogs.follow(view);
  follow();
  const frames = followFrames(connection, view, parts.privateWorld);
  const documents = followDocuments({
    view,
    script: parts.privateWorld,
    options: UNTRUSTED_PAGE_OPTIONS,
    onMessage(message, document) {
      if (message.type === 'title') {
        title = message.title;
        changed.emit();
      } else if (message.type === 'program' || message.type === 'form')
        blockedActions.emit(message);
      else if (message.type === 'copied') {
        clipboard?.copy(message.text);
      } else {
        if (!clipboard) reportKeyboardFocus(view, message);
        parts.onMessage(message, document);
      }
    },
    log,
  });
  void session.ended.then(parts.page.onZoomChanged(takePlace));
  void session.ended.then(() => stopFollowingClipboard());
  await Promise.all([
    session.send('Page.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    view.filter(parts.filter.script, parts.filter.facts),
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
        await learnTitle();
      } catch (error) {
        // A refusal comes by another way, and who hears of the failure wants to know the reason.
        await view.call('catchUp').catch(() => {});
        throw error;
      }
    },
    stop: navigation.stop,
    reload: () => void leave().then(() => view.tell('reload')),
    back: () => go(-1),
    forward: () => go(1),
    place(wanted: GuestPosition | undefined) {
      place = wanted;
      takePlace();
    },
    focus: () => view.tell('focus'),
    close: () => view.close(),

    async insertText(text: string, lastLook?: () => Promise<void>) {
      await sendInput(() => session.send('Input.insertText', { text }), lastLook);
    },
    press: (key: KeyPress, lastLook?: () => Promise<void>) =>
      sendInput(() => sendKeyPress(session, key), lastLook, key.key),
    setDriven(separate: SeparateClipboard | undefined) {
      stopFollowingClipboard();
      clipboard = separate;
      stopFollowingClipboard = clipboard?.onChanged(separateClipboard) ?? (() => {});
      // Without focus emulation, some pages close their menus between two clicks.
      session.tell('Emulation.setFocusEmulationEnabled', { enabled: clipboard !== undefined });
      separateClipboard();
    },
    capture: (wanted: CaptureOptions) => dialogs.during(() => capture(wanted)),
    openDevTools,

    onChanged: changed.subscribe,
    onNavigated: navigated.subscribe,
    onRefused: refused.subscribe,
    onNewWindow: newWindows.subscribe,
    onBlockedAction: blockedActions.subscribe,
    onCrashed: crashed.subscribe,
    onClosed: closed.subscribe,
  });
}

function viewPlace({ bounds, seen, untouched = false }: GuestPosition, zoom: number): ViewPosition {
  const inWindow = ({ x, y, width, height }: Bounds): Bounds => ({
    x: x * zoom,
    y: y * zoom,
    width: width * zoom,
    height: height * zoom,
  });
  return seen.length === 0
    ? { layer: 'behind', bounds: inWindow(bounds) }
    : { layer: 'in', bounds: inWindow(bounds), seen: seen.map(inWindow), untouched };
}
