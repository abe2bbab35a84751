import { inputKind } from '../page-automation/actions/page/input-kind.ts';
import { inspectElement } from '../page-automation/actions/page/inspect-element.ts';
import { createAgentOverlay } from './agent-overlay.ts';
import type { ContentScriptMessage, OverlayState } from './content-script-messages.ts';

// Runs in each document of a tab that the agent works in, and leaves it together with the agent.

declare global {
  /** Present while this script runs in the document. The page's own scripts don't see it. */
  var orvaneInPage: (() => FocusKind | undefined) | undefined;
}

/** The focused element: a field for secrets, a frame, another element that takes text, or one that does not. */
type FocusKind = 'secret' | 'frame' | 'text' | 'other';

const STAY_MS = 500;
/** Longer than between two keys of somebody who types, shorter than anybody needs to see what has come. */
const REST_MS = 500;
/** Alone they do nothing to a page. */
const HELD_KEYS = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Fn', 'Meta', 'Shift']);

if (!globalThis.orvaneInPage && document.documentElement instanceof HTMLElement) begin();

function begin(): void {
  globalThis.orvaneInPage = focusKind;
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
  /** What a person types until then is for the page that they were at, and must not do anything here. */
  let strayUntil = 0;

  port.onMessage.addListener(async (view: OverlayState) => {
    yielded = view.yielded;
    if (view.comesForward) strayUntil = performance.now() + REST_MS;
    await overlay?.show(view);
    if (!isOver) tell({ kind: 'shown', number: view.number });
  });
  function end(): void {
    isOver = true;
    clearInterval(staying);
    overlay?.remove();
    removeEventListener('pagehide', end);
    removeEventListener('keydown', hear, true);
    removeEventListener('pointerdown', hear, true);
    globalThis.orvaneInPage = undefined;
  }
  port.onDisconnect.addListener(end);

  function hear(event: Event): void {
    if (!event.isTrusted || (event instanceof KeyboardEvent && leadsElsewhere(event))) return;
    if (event.type !== 'keydown') {
      strayUntil = 0;
    } else if (!yielded && performance.now() < strayUntil) {
      strayUntil = performance.now() + REST_MS;
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    const ownPress = overlay?.owns(event.target) === true;
    tell({ kind: 'input', input: event.type === 'keydown' ? 'key' : 'pointer', ownPress });
  }

  /** What listens already does so once. */
  function listen(): void {
    // A page that the person comes back to is as it was when they left it, but for the port.
    addEventListener('pagehide', end);
    addEventListener('keydown', hear, true);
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
