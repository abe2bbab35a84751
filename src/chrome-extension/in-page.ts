import { inputKind } from '../page-automation/actions/page/input-kind.ts';
import { secretFields } from '../page-automation/secrets/page/secret-fields.ts';
import { createAgentOverlay } from './agent-overlay.ts';
import {
  ARRIVAL_TIMEOUT_MS,
  type ContentScriptMessage,
  type OverlayState,
  TYPING_PAUSE_MS,
} from './content-script-messages.ts';

// The content script. It runs in each document of a tab in which the agent works, until the agent
// is done there.

declare global {
  /**
   * Defined while this script runs in the document. The page's own scripts don't see this variable.
   */
  var orvaneInPage: ((agentKey: string | undefined) => FocusKind | undefined) | undefined;
}

/**
 * The kind of the focused element: a password field or the like, a frame, another element that
 * takes text, or any other.
 */
type FocusKind = 'secret' | 'frame' | 'text' | 'other';

const WATCH_INTERVAL_MS = 500;
const PICKER_FIELDS = ['color', 'date', 'datetime-local', 'month', 'time', 'week']
  .map((type) => `input[type=${type}]`)
  .join();
/** Modifier keys do nothing to a page by themselves. */
const HELD_KEYS = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Fn', 'Meta', 'Shift']);

if (!globalThis.orvaneInPage && document.documentElement instanceof HTMLElement) begin();

function begin(): void {
  /** The key that the agent is about to press. All other keys are the user's. */
  let agentKey: string | undefined;
  globalThis.orvaneInPage = (key) => {
    agentKey = key;
    return focusKind();
  };
  const port = chrome.runtime.connect();
  const tell = (message: ContentScriptMessage) => port.postMessage(message);
  const overlay = window === top ? createAgentOverlay(tell) : undefined;
  // A page may remove the overlay, cover it, or replace its whole document.
  const watching = setInterval(() => {
    listen();
    overlay?.raise();
  }, WATCH_INTERVAL_MS);
  let isOver = false;
  let yielded = false;
  /**
   * Until this time, keys were meant for the window in which the user was typing, and the page must
   * not get them.
   */
  let strayUntil = 0;

  port.onMessage.addListener(async (view: OverlayState) => {
    // A message can still arrive when the user goes back to the page.
    if (isOver) return;
    yielded = view.yielded;
    const now = performance.now();
    if (view.arrival === 'expected') strayUntil = now + ARRIVAL_TIMEOUT_MS;
    // If the user has clicked in the page meanwhile, they came by themselves.
    if (view.arrival === 'done' && strayUntil > now) strayUntil = now + TYPING_PAUSE_MS;
    if (view.arrival === 'returned') strayUntil = 0;
    await overlay?.show(view);
    if (!isOver) tell({ kind: 'shown', number: view.number });
  });
  function end(): void {
    isOver = true;
    clearInterval(watching);
    overlay?.remove();
    removeEventListener('pagehide', end);
    removeEventListener('keydown', handleInput, true);
    removeEventListener('compositionstart', stopStrayComposition, true);
    removeEventListener('pointerdown', handleInput, true);
    removeEventListener('mousedown', keepPickerClosed, true);
    removeEventListener('click', keepPickerClosed, true);
    globalThis.orvaneInPage = undefined;
  }
  port.onDisconnect.addListener(end);

  function handleInput(event: Event): void {
    if (!event.isTrusted || (event instanceof KeyboardEvent && leadsElsewhere(event))) return;
    if (event instanceof KeyboardEvent) {
      const isAgentKey = event.key === agentKey;
      agentKey = undefined;
      if (!isAgentKey && isStray()) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
    } else if (!yielded) {
      strayUntil = 0;
    }
    const ownPress = overlay?.owns(event.target) === true;
    tell({ kind: 'input', input: event.type === 'keydown' ? 'key' : 'pointer', ownPress });
  }

  /**
   * Returns true if a key that is typed now was meant for another window. Then all keys up to the
   * next pause were, too.
   */
  function isStray(): boolean {
    const now = performance.now();
    if (now >= strayUntil) return false;
    strayUntil = Math.max(strayUntil, now + TYPING_PAUSE_MS);
    tell({ kind: 'stray-key' });
    return true;
  }

  /**
   * An input method cannot be prevented from writing into a field, so the field loses the focus.
   */
  function stopStrayComposition(event: Event): void {
    const [field] = event.composedPath();
    if (event.isTrusted && field instanceof HTMLElement && isStray()) field.blur();
  }

  /**
   * Keeps lists of options, calendars and color pickers closed when the agent clicks their fields.
   * They are windows of Chrome: the agent cannot see them, and they would take the keys that the
   * user types for another window.
   */
  function keepPickerClosed(event: MouseEvent): void {
    const [field] = event.composedPath();
    if (!yielded || !(field instanceof HTMLElement) || !opensPicker(field, event.type)) return;
    event.preventDefault();
    if (event.type === 'mousedown') field.focus({ preventScroll: true });
  }

  /** Adds the listeners again. Those that are still there are not added twice. */
  function listen(): void {
    // When the user goes back to the page, the document continues as it was, but without its port.
    addEventListener('pagehide', end);
    addEventListener('keydown', handleInput, true);
    addEventListener('compositionstart', stopStrayComposition, true);
    addEventListener('pointerdown', handleInput, true);
    addEventListener('mousedown', keepPickerClosed, true);
    addEventListener('click', keepPickerClosed, true);
  }
  listen();
}

/** Returns undefined if the document does not have the focus. */
function focusKind(): FocusKind | undefined {
  let focused = document.hasFocus() ? document.activeElement : null;
  for (let inner = focused; inner; inner = focusIn(inner)) focused = inner;
  if (!focused) return undefined;
  if ('contentWindow' in focused) return 'frame';
  if (secretFields().isSecret(focused)) return 'secret';
  const kind = focused instanceof HTMLElement ? inputKind.call(focused) : 'none';
  return ['text', 'content', 'edit-context'].includes(kind) ? 'text' : 'other';
}

/** Returns the focused element inside a web component, even if its shadow tree is closed. */
function focusIn(element: Element): Element | null {
  if (!(element instanceof HTMLElement)) return null;
  return chrome.dom.openOrClosedShadowRoot(element)?.activeElement ?? null;
}

/** Returns true if the event opens a window of Chrome in which the user chooses a value. */
function opensPicker(field: HTMLElement, eventType: string): boolean {
  if (eventType === 'click') return field.matches(PICKER_FIELDS);
  if (!(field instanceof HTMLSelectElement) || field.multiple || field.size > 1) return false;
  // The page itself shows the options of such a list.
  return getComputedStyle(field).appearance !== 'base-select';
}

/** Returns true for modifier keys, and for shortcuts that switch to another tab. */
function leadsElsewhere({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  return HELD_KEYS.has(key) || ((altKey || ctrlKey || metaKey) && /^\d$/.test(key));
}
