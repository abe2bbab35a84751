import type { ChromeDisplaySnapshot } from '../chrome/display.ts';
import type { AppConnection } from './app-connection.ts';
import {
  CONTENT_SCRIPT,
  type ContentScriptMessage,
  type OverlayState,
  type TabRefusal,
} from './content-script-messages.ts';

type Port = chrome.runtime.Port;

/** What the person sees of the agent in its tabs, and what they do about it. */
export interface TabOverlays {
  sync(snapshot: ChromeDisplaySnapshot): void;
  /** Answers once nothing lies over the page any more, or all is back. */
  hideForInput(request: { readonly tabId: number; readonly yielded: boolean }): Promise<void>;
  /** The person is about to see a tab that they were not at. */
  tabComesForward(tabId: number): void;
  /** Tells the person why a tab that they have dragged to the agent is theirs again. */
  showRefusal(tabId: number, refusal: TabRefusal): void;
  /** The app has gone. */
  clear(): void;
}

const EXPLAINED_MS = 8000;

export interface TabOverlaysOptions {
  readonly tell: AppConnection['tell'];
  /** They have typed or clicked in the page itself. */
  readonly onUserInput: (tabId: number) => void;
}

export function createTabOverlays({ tell, onUserInput }: TabOverlaysOptions): TabOverlays {
  let snapshot: ChromeDisplaySnapshot | undefined;
  const yielded = new Set<number>();
  const refusals = new Map<number, TabRefusal>();
  /** Of each document in the tab. */
  const documents = new Map<number, Set<Port>>();
  /** Who waits for a view to be seen. */
  const waiting = new Set<{ readonly port: Port; readonly number: number; done(): void }>();
  let lastNumber = 0;

  const sessionOn = (tabId: number) => snapshot?.sessions.find((each) => each.tabId === tabId);
  const isShown = (tabId: number) => refusals.has(tabId) || sessionOn(tabId) !== undefined;
  const portsOf = (tabId: number) => [...(documents.get(tabId) ?? [])];
  const drawerOf = (tabId: number) => portsOf(tabId).find(draws);

  function viewOf(tabId: number): OverlayState {
    const { theme = 'light', locale = 'zh' } = snapshot ?? {};
    const refusal = refusals.get(tabId);
    const known = sessionOn(tabId);
    // What the agent did elsewhere is nothing for this page's process.
    const session = known && { ...known, steps: [] };
    lastNumber += 1;
    return { theme, locale, session, refusal, yielded: yielded.has(tabId), number: lastNumber };
  }

  function seen(port: Port, number: number): void {
    for (const waiter of waiting) {
      if (waiter.port !== port || waiter.number > number) continue;
      waiting.delete(waiter);
      waiter.done();
    }
  }

  /** Comes into the page only while there is something to show. Some pages let nobody in. */
  function enter(tabId: number): void {
    const target = { tabId, allFrames: true };
    const script = { target, files: [CONTENT_SCRIPT], injectImmediately: true };
    chrome.scripting.executeScript(script).catch(() => {});
  }

  function show(tabId: number): void {
    if (isShown(tabId)) {
      const drawer = drawerOf(tabId);
      if (drawer) drawer.postMessage(viewOf(tabId));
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
    seen(port, lastNumber);
  }

  function hear(tabId: number, port: Port, message: ContentScriptMessage): void {
    if (message.kind === 'shown') seen(port, message.number);
    const session = sessionOn(tabId);
    if (!session || message.kind === 'shown') return;
    const { sessionId, state, confirm } = session;
    const agent = yielded.has(tabId);
    if (message.kind === 'input') {
      const { input, ownPress } = message;
      if (!agent && !ownPress) onUserInput(tabId);
      tell('user.input', { tabId, kind: input, view: state, agent, ownPress, shown: !agent });
      return;
    }
    // The agent's own click looks like a person's, and a frame has nothing of ours to press.
    if (agent || !draws(port)) return;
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
    port.onMessage.addListener((message: ContentScriptMessage) => hear(tabId, port, message));
    port.onDisconnect.addListener(() => {
      void chrome.runtime.lastError;
      forget(tabId, port);
    });
    if (draws(port)) port.postMessage(viewOf(tabId));
  });
  chrome.webNavigation.onCommitted.addListener(({ tabId }) => {
    // Frames come later than the page, and documents that have the script already keep it.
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
      const drawer = drawerOf(tabId);
      if (!drawer) return;
      const view = viewOf(tabId);
      await new Promise<void>((done) => {
        waiting.add({ port: drawer, number: view.number, done });
        drawer.postMessage(view);
      });
    },
    tabComesForward(tabId) {
      const view = { ...viewOf(tabId), comesForward: true };
      const bare = { ...view, session: undefined, refusal: undefined };
      for (const port of portsOf(tabId)) port.postMessage(draws(port) ? view : bare);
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

/** Only the page itself does, not the frames in it. */
const draws = ({ sender }: Port): boolean => sender?.frameId === 0;
