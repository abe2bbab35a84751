import type { ChromeDisplaySnapshot } from '../chrome/display.ts';
import type { AppConnection } from './app-connection.ts';
import {
  ARRIVAL_TIMEOUT_MS,
  CONTENT_SCRIPT,
  type ContentScriptMessage,
  type OverlayState,
  type TabRefusal,
  TYPING_PAUSE_MS,
} from './content-script-messages.ts';
import { tabPosition } from './tab-position.ts';

type Port = chrome.runtime.Port;

/** Shows the user what the agent does in its tabs, and reports what the user does there. */
export interface TabOverlays {
  sync(snapshot: ChromeDisplaySnapshot): void;
  /** Hides the overlay for the agent's input, or shows it again. Settles when that is done. */
  hideForInput(request: { readonly tabId: number; readonly yielded: boolean }): Promise<void>;
  /**
   * Call before the agent brings a tab to the front. Settles when the tab's pages drop the keys
   * that the user types for the previous window.
   */
  expectArrival(tabId: number): Promise<void>;
  /** Tells the user why a tab that they have dragged into a group was removed from it. */
  showRefusal(tabId: number, refusal: TabRefusal): void;
  /** Call when the app has disconnected. */
  clear(): void;
}

const EXPLAINED_MS = 8000;
/** A frame may hang, but the agent can still use the page around it. */
const HOLD_TIMEOUT_MS = 300;
const POLL_MS = 50;
/** While a window comes to the front, it can lose the focus for a moment. */
const AWAY_MS = 200;

export interface TabOverlaysOptions {
  readonly tell: AppConnection['tell'];
  /** Called when the user types or clicks in the page itself. */
  readonly onUserInput: (tabId: number) => void;
}

export function createTabOverlays({ tell, onUserInput }: TabOverlaysOptions): TabOverlays {
  let snapshot: ChromeDisplaySnapshot | undefined;
  const yielded = new Set<number>();
  const refusals = new Map<number, TabRefusal>();
  /** The ports of all documents of a tab. */
  const documents = new Map<number, Set<Port>>();
  /** Calls that wait until a document shows a state. */
  const waiting = new Set<{ readonly port: Port; readonly number: number; done(): void }>();
  /**
   * Tabs that the agent brings to the front, until the user stops typing for the previous window.
   */
  const arrivals = new Map<number, { inFront: boolean; until: number }>();
  let lastNumber = 0;

  const sessionOn = (tabId: number) => snapshot?.sessions.find((each) => each.tabId === tabId);
  const isShown = (tabId: number) => refusals.has(tabId) || sessionOn(tabId) !== undefined;
  const portsOf = (tabId: number) => [...(documents.get(tabId) ?? [])];
  const overlayPortOf = (tabId: number) => portsOf(tabId).find(showsOverlay);

  function stateOf(tabId: number): OverlayState {
    const { theme = 'light', locale = 'zh' } = snapshot ?? {};
    const refusal = refusals.get(tabId);
    const known = sessionOn(tabId);
    // The page's process must not learn what the agent did elsewhere.
    const session = known && { ...known, steps: [] };
    lastNumber += 1;
    return { theme, locale, session, refusal, yielded: yielded.has(tabId), number: lastNumber };
  }

  /** Settles when the document has applied the state. */
  function send(tabId: number, port: Port, arrival?: OverlayState['arrival']): Promise<void> {
    const view = { ...stateOf(tabId), arrival };
    // Send no session to a frame: it shows no overlay, and may belong to another site.
    const bare = { ...view, session: undefined, refusal: undefined };
    return new Promise((done) => {
      waiting.add({ port, number: view.number, done });
      port.postMessage(showsOverlay(port) ? view : bare);
    });
  }

  function arrivalAt(tabId: number) {
    const arrival = arrivals.get(tabId);
    if (arrival && performance.now() < arrival.until) return arrival;
    arrivals.delete(tabId);
    return undefined;
  }

  /** Call when the user has come to the tab by themselves: its pages get all keys again. */
  function endArrival(tabId: number): void {
    if (!arrivals.delete(tabId)) return;
    for (const port of portsOf(tabId)) void send(tabId, port, 'returned');
  }

  /**
   * Waits until the tab is in front, and then until the user stops typing or comes back from another
   * window. Polls, because Chrome does not always report that a window has got the keyboard focus.
   */
  async function watchArrival(tabId: number): Promise<void> {
    const arrival = arrivals.get(tabId);
    let leftAt: number | undefined;
    while (arrival && arrival === arrivalAt(tabId)) {
      const isInFront = (await tabPosition(tabId)) === 'in-front';
      const now = performance.now();
      if (isInFront && !arrival.inFront) {
        Object.assign(arrival, { inFront: true, until: now + TYPING_PAUSE_MS });
        for (const port of portsOf(tabId)) void send(tabId, port, 'done');
      } else if (isInFront && leftAt !== undefined && now - leftAt >= AWAY_MS) {
        endArrival(tabId);
      } else if (isInFront) {
        leftAt = undefined;
      } else if (arrival.inFront) {
        leftAt ??= now;
      }
      await new Promise((done) => setTimeout(done, POLL_MS));
    }
  }

  function resolveWaiters(port: Port, number: number): void {
    for (const waiter of waiting) {
      if (waiter.port !== port || waiter.number > number) continue;
      waiting.delete(waiter);
      waiter.done();
    }
  }

  /** Injects the content script. Chrome does not allow that in some pages. */
  function enter(tabId: number): void {
    const target = { tabId, allFrames: true };
    const script = { target, files: [CONTENT_SCRIPT], injectImmediately: true };
    chrome.scripting.executeScript(script).catch(() => {});
  }

  function show(tabId: number): void {
    if (isShown(tabId)) {
      const drawer = overlayPortOf(tabId);
      if (drawer) drawer.postMessage(stateOf(tabId));
      else enter(tabId);
    } else {
      for (const port of portsOf(tabId)) leave(tabId, port);
    }
  }

  function leave(tabId: number, port: Port): void {
    port.disconnect();
    forget(tabId, port);
  }

  function forget(tabId: number, port: Port): void {
    const ports = documents.get(tabId);
    ports?.delete(port);
    if (ports?.size === 0) documents.delete(tabId);
    resolveWaiters(port, lastNumber);
  }

  function handleMessage(tabId: number, port: Port, message: ContentScriptMessage): void {
    if (message.kind === 'shown') resolveWaiters(port, message.number);
    if (message.kind === 'stray-key') {
      const arrival = arrivals.get(tabId);
      if (arrival) arrival.until = Math.max(arrival.until, performance.now() + TYPING_PAUSE_MS);
      return;
    }
    const agent = yielded.has(tabId);
    if (message.kind === 'input' && message.input === 'pointer' && !agent) endArrival(tabId);
    const session = sessionOn(tabId);
    if (!session || message.kind === 'shown') return;
    const { sessionId, state, confirm } = session;
    if (message.kind === 'input') {
      const { input, ownPress } = message;
      if (!agent && !ownPress) onUserInput(tabId);
      tell('user.input', { tabId, kind: input, view: state, agent, ownPress, shown: !agent });
      return;
    }
    // The agent's own click looks like the user's, and a frame has no overlay to click.
    if (agent || !showsOverlay(port)) return;
    if (message.kind === 'control') {
      tell('display.control', { sessionId, action: message.action });
    } else if (message.kind === 'reveal') {
      tell('display.reveal', { sessionId });
    } else if (message.id === confirm?.id) {
      tell('confirm.answer', { sessionId, id: message.id, answer: message.answer });
    }
  }

  chrome.runtime.onConnect.addListener((port) => {
    const tabId = port.sender?.tab?.id;
    if (tabId === undefined || !isShown(tabId)) return port.disconnect();
    documents.set(tabId, (documents.get(tabId) ?? new Set()).add(port));
    port.onMessage.addListener((message: ContentScriptMessage) =>
      handleMessage(tabId, port, message),
    );
    port.onDisconnect.addListener(() => {
      void chrome.runtime.lastError;
      forget(tabId, port);
    });
    const arrival = arrivalAt(tabId);
    if (showsOverlay(port) || arrival) void send(tabId, port, arrival && 'expected');
    if (arrival?.inFront) void send(tabId, port, 'done');
  });
  chrome.webNavigation.onCommitted.addListener(({ tabId }) => {
    // Frames load later than the page. In documents that have the script already, it does nothing.
    if (isShown(tabId)) enter(tabId);
  });
  chrome.tabs.onRemoved.addListener((tabId) => void yielded.delete(tabId));

  function update(change: () => void): void {
    const before = [...documents.keys()];
    change();
    const now = snapshot?.sessions.map(({ tabId }) => tabId).filter((tabId) => tabId !== null);
    for (const tabId of new Set([...before, ...refusals.keys(), ...(now ?? [])])) show(tabId);
  }

  return Object.freeze<TabOverlays>({
    sync: (latest) =>
      update(() => {
        snapshot = latest;
      }),
    async hideForInput({ tabId, yielded: wanted }) {
      if (wanted) yielded.add(tabId);
      else yielded.delete(tabId);
      const told = portsOf(tabId).map((port) => ({ port, shown: send(tabId, port) }));
      // Only the page itself shows the overlay. A frame may hang.
      await told.find(({ port }) => showsOverlay(port))?.shown;
    },
    async expectArrival(tabId) {
      arrivals.set(tabId, { inFront: false, until: performance.now() + ARRIVAL_TIMEOUT_MS });
      watchArrival(tabId).catch(() => {});
      const held = portsOf(tabId).map((port) => send(tabId, port, 'expected'));
      await Promise.race([
        Promise.all(held),
        new Promise((done) => setTimeout(done, HOLD_TIMEOUT_MS)),
      ]);
    },
    showRefusal(tabId, refusal) {
      update(() => refusals.set(tabId, refusal));
      setTimeout(() => update(() => refusals.delete(tabId)), EXPLAINED_MS);
    },
    clear: () =>
      update(() => {
        snapshot = undefined;
        yielded.clear();
      }),
  });
}

/** Returns true for the page itself, which shows the overlay, and false for frames. */
const showsOverlay = ({ sender }: Port): boolean => sender?.frameId === 0;
