import { inputKind } from '../page-automation/actions/page/input-kind.ts';
import { inspectElement } from '../page-automation/actions/page/inspect-element.ts';
import { createAgentOverlay } from './agent-overlay.ts';
import {
  ARRIVAL_TIMEOUT_MS,
  type ContentScriptMessage,
  type OverlayState,
  TYPING_PAUSE_MS,
} from './content-script-messages.ts';

// Runs in each document of a tab that the agent works in, and leaves it together with the agent.

declare global {
  /** Present while this script runs in the document. The page's own scripts don't see it. */
  var orvaneInPage: ((agentKey: string | undefined) => FocusKind | undefined) | undefined;
}

/** The focused element: a field for secrets, a frame, another element that takes text, or one that does not. */
type FocusKind = 'secret' | 'frame' | 'text' | 'other';

const STAY_MS = 500;
/** Alone they do nothing to a page. */
const HELD_KEYS = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Fn', 'Meta', 'Shift']);

if (!globalThis.orvaneInPage && document.documentElement instanceof HTMLElement) begin();

function begin(): void {
  /** The key that the agent is about to press. All others are the user's. */
  let agentKey: string | undefined;
  globalThis.orvaneInPage = (key) => {
    agentKey = key;
    return focusKind();
  };
  const port = chrome.runtime.connect();
  const tell = (message: ContentScriptMessage) => port.postMessage(message);
  const overlay = window === top ? createAgentOverlay(tell) : undefined;
  // A page may take out what is ours, open something over it, or write itself anew.
  const staying = setInterval(() => {
    listen();
    overlay?.raise();
  }, STAY_MS);
  let isOver = false;
  let yielded = false;
  /** Until then, typed keys are meant for the window that the user was in, so the page must not get them. */
  let strayUntil = 0;

  port.onMessage.addListener(async (view: OverlayState) => {
    yielded = view.yielded;
    const now = performance.now();
    if (view.arrival === 'expected') strayUntil = now + ARRIVAL_TIMEOUT_MS;
    // A click of the user has ended it if they came by themselves.
    if (view.arrival === 'done') strayUntil = Math.min(strayUntil, now + TYPING_PAUSE_MS);
    await overlay?.show(view);
    if (!isOver) tell({ kind: 'shown', number: view.number });
  });
  function end(): void {
    isOver = true;
    clearInterval(staying);
    overlay?.remove();
    removeEventListener('pagehide', end);
    removeEventListener('keydown', hear, true);
    removeEventListener('compositionstart', stopStrayComposition, true);
    removeEventListener('pointerdown', hear, true);
    globalThis.orvaneInPage = undefined;
  }
  port.onDisconnect.addListener(end);

  function hear(event: Event): void {
    if (!event.isTrusted || (event instanceof KeyboardEvent && leadsElsewhere(event))) return;
    if (event instanceof KeyboardEvent) {
      const isAgentKey = event.key === agentKey;
      agentKey = undefined;
      if (!isAgentKey && isStray()) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
    } else {
      // Remembers the password fields before the click can turn one into a text field.
      inspectElement.call(document.documentElement, undefined, 'label');
      if (!yielded) strayUntil = 0;
    }
    const ownPress = overlay?.owns(event.target) === true;
    tell({ kind: 'input', input: event.type === 'keydown' ? 'key' : 'pointer', ownPress });
  }

  /** Returns whether a key that is typed now was meant for another window. Then all keys up to the next pause were. */
  function isStray(): boolean {
    const now = performance.now();
    if (now >= strayUntil) return false;
    strayUntil = Math.max(strayUntil, now + TYPING_PAUSE_MS);
    tell({ kind: 'stray-key' });
    return true;
  }

  /** An input method writes into the focused field without asking the page, so the field loses the focus. */
  function stopStrayComposition(event: Event): void {
    const [field] = event.composedPath();
    if (event.isTrusted && field instanceof HTMLElement && isStray()) field.blur();
  }

  /** What listens already does so once. */
  function listen(): void {
    // A page that the person comes back to is as it was when they left it, but for the port.
    addEventListener('pagehide', end);
    addEventListener('keydown', hear, true);
    addEventListener('compositionstart', stopStrayComposition, true);
    addEventListener('pointerdown', hear, true);
  }
  listen();
}

/** Returns undefined if the document does not have the focus. */
function focusKind(): FocusKind | undefined {
  let focused = document.hasFocus() ? document.activeElement : null;
  for (let inner = focused; inner; inner = focusIn(inner)) focused = inner;
  if (!focused) return undefined;
  if ('contentWindow' in focused) return 'frame';
  if (inspectElement.call(focused, undefined, 'label').password) return 'secret';
  const kind = focused instanceof HTMLElement ? inputKind.call(focused) : 'none';
  return ['text', 'content', 'edit-context'].includes(kind) ? 'text' : 'other';
}

/** Also where a component is closed to all others. */
function focusIn(element: Element): Element | null {
  if (!(element instanceof HTMLElement)) return null;
  return chrome.dom.openOrClosedShadowRoot(element)?.activeElement ?? null;
}

/** Held for something else, or on the way to another tab. */
function leadsElsewhere({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  return HELD_KEYS.has(key) || ((altKey || ctrlKey || metaKey) && /^\d$/.test(key));
}
