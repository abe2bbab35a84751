import type {
  PageBridgeSecrets,
  PageMessage,
  PageStartData,
  PrivateWorldOptions,
} from '../bridge-channel.ts';
import { decodePlainData, encodePlainData } from '../plain-data.ts';
import {
  blockExternalNavigations,
  blockMailLinks,
  blockNewWindowForms,
} from './blocked-navigations.ts';
import { blockBrowserCommands, interceptWheelZoom } from './browser-commands.ts';
import { describeTarget } from './context-menu.ts';
import { interceptUserKeys } from './intercepted-keys.ts';
import { reportControls } from './page-controls.ts';
import { createReceiver } from './receiver.ts';
import { separateClipboard } from './separate-clipboard.ts';
import { interceptShortcuts, pressedKey } from './shortcuts.ts';
import { reportTyping } from './typing.ts';

/** Provided by the code around this script. */
declare const options: PrivateWorldOptions;
/** Sends a message to the process. Only exists in this isolated world, and only after `connect`. */
declare const tellProcess: (text: string) => void;

/**
 * Limit in characters, for a little more than 8 MiB of bytes. A longer message would freeze the
 * window.
 */
const MESSAGE_LIMIT = 12_000_000;
const TITLE_LIMIT = 1000;
/** Longest time between the keys for "select all" and the menu that the browser asks for then. */
const SELECT_ALL_MS = 200;

/** Messages from before `connect`. */
let earlyMessages: string[] | undefined = [];

function send(message: PageMessage): void {
  sendText(encodePlainData(message));
}

function sendText(text: string): void {
  if (earlyMessages) earlyMessages.push(text);
  else tellProcess(text);
}

Object.assign(globalThis, {
  connect() {
    const waiting = earlyMessages ?? [];
    earlyMessages = undefined;
    for (const text of waiting) tellProcess(text);
  },
});
// Frames have no bridge.
if (window === window.top) {
  Object.assign(globalThis, {
    interceptUserKeys: interceptUserKeys((stray) => send({ type: 'stray-key', ...stray })),
  });
  if (!options.bridge) {
    followTitle();
    blockNewWindowForms((address) => send({ type: 'form', address }));
  } else if (location.protocol.startsWith('http')) {
    // The browser's error page, and the empty one after it, are left at once. A dialog that is
    // still open there can crash the browser, so they get no bridge.
    connectPageWorld(options.bridge);
  }
  blockExternalNavigations((address) => send({ type: 'program', address }));
  const reportFrameFocus = followFocus();
  const rememberFocusedFrame = restoreFocus();
  Object.assign(globalThis, {
    tellFrameFocus() {
      rememberFocusedFrame();
      reportFrameFocus();
    },
    reclaimInputMethod,
  });
  reportTyping((typing) => send({ type: 'typing', typing }));
  if (options.movesWindow) reportControls((boxes) => send({ type: 'controls', boxes }));
} else {
  blockMailLinks();
  restoreFocus();
}
if (options.shortcuts) {
  interceptShortcuts(options.shortcuts, (key) => send({ type: 'shortcut', key }));
}
/** True while the agent works with the page. Focus emulation then hides where the focus is. */
let isUsedByAgent = false;
if (!options.bridge) {
  const changeClipboard = separateClipboard((text) => {
    // In a web page, a frame cannot reach the process, and keeps the text for itself.
    if (window === window.top) send({ type: 'copied', text });
  });
  Object.assign(globalThis, {
    separateClipboard(separate: boolean, text: string) {
      isUsedByAgent = separate;
      changeClipboard(separate, text);
    },
  });
}
const zoom = (larger: boolean) => {
  // In a web page, a frame cannot reach the process.
  if (options.isAppPage || window === window.top) send({ type: 'wheel-zoom', larger });
};
interceptWheelZoom(zoom, options);
let shortcutAt = Number.NEGATIVE_INFINITY;
const noteShortcut = ({ ctrlKey, metaKey, timeStamp }: KeyboardEvent) => {
  if (ctrlKey || metaKey) shortcutAt = timeStamp;
};
addEventListener('keydown', noteShortcut, { capture: true });
blockBrowserCommands((event) => {
  // In a web page, the agent presses keys, too, and they must not be commands for the app.
  if (!options.isAppPage) return;
  if (event instanceof KeyboardEvent) send({ type: 'key', pressed: pressedKey(event) });
  // When the user has tapped a field, the browser also asks for a menu after "select all". A menu
  // would take the text that the user types next.
  else if (event.button !== -1 || event.timeStamp - shortcutAt > SELECT_ALL_MS)
    send({ type: 'context-menu', target: describeTarget(event) });
});

function connectPageWorld(secrets: PageBridgeSecrets): void {
  const response = prompt(secrets.startRequest);
  if (response === null) return;
  const startData = decodePlainData(response) as PageStartData;
  const handOver = (event: Event) => {
    event.stopImmediatePropagation();
    const port = (event as MessageEvent).ports[0];
    if (!port) return;
    const receiver = createReceiver(port);
    const files = new Map<number, unknown>();
    port.onmessage = ({
      data: { file, ...message },
    }: MessageEvent<PageMessage & { file?: File }>) => {
      if (message.type === 'file') files.set(message.id, file);
      const text = encodePlainData(message);
      if (text.length <= MESSAGE_LIMIT) sendText(text);
      else if (message.type === 'request') receiver.refuse(message.id, 'Too much at once.');
    };
    Object.assign(globalThis, {
      takeFile(id: number) {
        const file = files.get(id);
        files.delete(id);
        return file;
      },
      ...receiver,
    });
    dispatchEvent(new MessageEvent(secrets.handOver, { data: startData }));
  };
  addEventListener(secrets.handOver, handOver, { once: true, capture: true });
}

/**
 * Reports the page's focus. Returns a function that reports it again if a frame has the focus:
 * frames fire no event.
 */
function followFocus(): () => void {
  const follow = () => send({ type: 'focus', focused: document.hasFocus() });
  addEventListener('focus', follow);
  addEventListener('blur', follow);
  follow();
  let hasSelected = false;
  addEventListener(
    'pointerdown',
    () => {
      hasSelected = false;
      send({ type: 'press' });
    },
    { capture: true },
  );
  // A finger that rests first selects a word, and the user may want to copy that.
  const onLongPress = () => {
    hasSelected = true;
  };
  addEventListener('contextmenu', onLongPress, { capture: true });
  const onTouchScroll = ({ pointerType }: PointerEvent) => {
    if (pointerType === 'touch' && !hasSelected) send({ type: 'touch-scroll' });
  };
  addEventListener('pointercancel', onTouchScroll, { capture: true });
  return () => {
    if (document.activeElement instanceof HTMLIFrameElement) follow();
  };
}

/**
 * Focuses the user's text field again, so that the page tells the browser about it. Otherwise, the
 * user's input method would go on writing into the field that the agent has clicked in another page.
 */
function reclaimInputMethod(): void {
  if (isUsedByAgent || !document.hasFocus()) return;
  let field = document.activeElement;
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
  // Other elements need no input method. A frame would forget its focused field, and the host of a
  // closed component could not be focused again.
  if (!(field instanceof HTMLElement)) return;
  if (
    !field.isContentEditable &&
    !field.matches(
      'input:not([type=date], [type=time], [type=month], [type=week], [type=datetime-local]), textarea',
    )
  )
    return;
  field.blur();
  field.focus({ preventScroll: true, focusVisible: false });
}

/**
 * Restores the focused element when the page receives the focus again, such as after a menu.
 * Without this, the browser forgets the focused frame in a page, and the focused field in a frame.
 * Returns a function that remembers the frame with the focus: a change from one frame to another
 * fires no event.
 */
function restoreFocus(): () => void {
  let hasKeyboard = document.hasFocus();
  let focused: EventTarget | null = null;
  /** Element that has lost the focus just now. A field loses it before its frame does. */
  let lastFocused: EventTarget | null = null;
  const isNowhere = () => document.activeElement === document.body;
  const leave = ({ target }: Event) => {
    lastFocused = target;
    setTimeout(() => {
      lastFocused = null;
    });
  };
  addEventListener('focusout', leave, { capture: true });
  addEventListener('blur', () => {
    if (hasKeyboard) focused = isNowhere() ? lastFocused : document.activeElement;
    hasKeyboard = false;
  });
  const forget = () => {
    focused = null;
  };
  addEventListener('pointerdown', forget, { capture: true });
  const giveBack = () => {
    const owner = isNowhere() ? focused : document.activeElement;
    if (!hasKeyboard || !(owner instanceof HTMLElement)) return;
    // The browser still reports the frame as focused, though the page itself has the focus.
    if (owner instanceof HTMLIFrameElement) owner.blur();
    owner.focus({ focusVisible: false });
  };
  addEventListener('focus', () => {
    hasKeyboard = true;
    // During this event, the browser ignores `focus()`.
    setTimeout(giveBack);
  });
  return () => {
    if (document.activeElement instanceof HTMLIFrameElement) focused = document.activeElement;
  };
}

function followTitle(): void {
  let reportedTitle = '';
  const follow = () => {
    const title = document.title.slice(0, TITLE_LIMIT);
    if (title !== reportedTitle) send({ type: 'title', title });
    reportedTitle = title;
  };
  addEventListener('DOMContentLoaded', () => {
    follow();
    const changes = { childList: true, subtree: true, characterData: true };
    if (document.head) new MutationObserver(follow).observe(document.head, changes);
  });
}
