import { createOverlay } from './overlay.ts';
import type { PageMessage, PageView } from './page-messages.ts';

// Runs in each document of a tab that the agent works in, and leaves it together with the agent.

declare global {
  /** Set while this script runs here. Pages don't see it. */
  var orvaneInPage: true | undefined;
}

const RAISE_MS = 500;
/** Held for something else. Alone they do nothing to a page. */
const HELD_KEYS = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Fn', 'Meta', 'Shift']);

if (!globalThis.orvaneInPage && document.documentElement instanceof HTMLElement) begin();

function begin(): void {
  globalThis.orvaneInPage = true;
  const port = chrome.runtime.connect();
  const tell = (message: PageMessage) => port.postMessage(message);
  const overlay = window === top ? createOverlay(tell) : undefined;
  // A page may take it out, or open something over it.
  const raising = overlay && setInterval(overlay.raise, RAISE_MS);
  const ended = new AbortController();

  port.onMessage.addListener(async (view: PageView) => {
    await overlay?.show(view);
    if (!ended.signal.aborted) tell({ kind: 'shown', number: view.number });
  });
  function end(): void {
    clearInterval(raising);
    overlay?.remove();
    ended.abort();
    globalThis.orvaneInPage = undefined;
  }
  port.onDisconnect.addListener(end);
  // One that the person comes back to is as it was when they left it, but for the port.
  addEventListener('pagehide', end, { signal: ended.signal });

  function hear(event: Event): void {
    if (!event.isTrusted || (event instanceof KeyboardEvent && HELD_KEYS.has(event.key))) return;
    const ownPress = event.target === overlay?.host;
    tell({ kind: 'input', input: event.type === 'keydown' ? 'key' : 'pointer', ownPress });
  }
  const first = { capture: true, passive: true, signal: ended.signal };
  addEventListener('keydown', hear, first);
  addEventListener('pointerdown', hear, first);
}
