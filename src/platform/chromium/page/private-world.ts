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
import { followControls } from './page-controls.ts';
import { createReceiver } from './receiver.ts';
import { separateClipboard } from './separate-clipboard.ts';
import { interceptShortcuts, pressedKey } from './shortcuts.ts';
import { followTyping } from './typing.ts';

/** Given by the process, as this script's surroundings. */
declare const options: PrivateWorldOptions;
/** The way to the process. It exists in this world alone, from a moment after the page's beginning. */
declare const tellProcess: (text: string) => void;

/** A little over 8 MiB of bytes. More comes in pieces, or the window would stand still. */
const LONGEST_MESSAGE = 12_000_000;
const LONGEST_TITLE = 1000;

/** Told before there was a way to tell it. */
let early: string[] | undefined = [];

function tell(message: PageMessage): void {
  tellText(encodePlainData(message));
}

function tellText(text: string): void {
  if (early) early.push(text);
  else tellProcess(text);
}

Object.assign(globalThis, {
  connect() {
    const waiting = early ?? [];
    early = undefined;
    for (const text of waiting) tellProcess(text);
  },
});
// A frame in the page gets no bridge.
if (window === window.top) {
  Object.assign(globalThis, {
    interceptUserKeys: interceptUserKeys((stray) => tell({ type: 'stray-key', ...stray })),
  });
  if (!options.bridge) {
    followTitle();
    blockNewWindowForms((address) => tell({ type: 'form', address }));
  } else if (location.protocol.startsWith('http')) {
    // Not in the browser's page for a failed load, nor in the empty one after it: both are left at
    // once, and a question still open there can end the browser.
    connectPageWorld(options.bridge);
  }
  blockExternalNavigations((address) => tell({ type: 'program', address }));
  Object.assign(globalThis, { tellFrameFocus: followFocus() });
  followTyping((typing) => tell({ type: 'typing', typing }));
  if (options.movesWindow) followControls((boxes) => tell({ type: 'controls', boxes }));
} else blockMailLinks();
keepFocus();
if (options.shortcuts) {
  interceptShortcuts(options.shortcuts, (key) => tell({ type: 'shortcut', key }));
}
if (!options.bridge) {
  Object.assign(globalThis, {
    separateClipboard: separateClipboard((text) => {
      // A frame has no way to the process, and keeps it for itself.
      if (window === window.top) tell({ type: 'copied', text });
    }),
  });
}
const zoom = (larger: boolean) => {
  // In a stranger's page, a frame has no way to the process.
  if (options.isAppPage || window === window.top) tell({ type: 'wheel-zoom', larger });
};
interceptWheelZoom(zoom, options);
blockBrowserCommands((event) => {
  // In a stranger's page the program presses keys too, and must not command the app.
  if (!options.isAppPage) return;
  if (event instanceof KeyboardEvent) tell({ type: 'key', pressed: pressedKey(event) });
  else tell({ type: 'context-menu', target: describeTarget(event) });
});

function connectPageWorld(words: PageBridgeSecrets): void {
  const answer = prompt(words.startRequest);
  if (answer === null) return;
  const beginning = decodePlainData(answer) as PageStartData;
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
      if (text.length <= LONGEST_MESSAGE) tellText(text);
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
    dispatchEvent(new MessageEvent(words.handOver, { data: beginning }));
  };
  addEventListener(words.handOver, handOver, { once: true, capture: true });
}

/** Answers what tells it once more for a frame: nobody hears when a person comes back to one. */
function followFocus(): () => void {
  const follow = () => tell({ type: 'focus', focused: document.hasFocus() });
  addEventListener('focus', follow);
  addEventListener('blur', follow);
  follow();
  addEventListener('pointerdown', () => tell({ type: 'press' }), { capture: true });
  return () => {
    if (document.activeElement instanceof HTMLIFrameElement) follow();
  };
}

/**
 * The keyboard comes back to the page, as from a menu that closes. It belongs to what had it, also in a
 * frame: there the browser forgets the field, and in the page the frame.
 */
function keepFocus(): void {
  let hasKeyboard = document.hasFocus();
  let focused: EventTarget | null = null;
  /** The field loses it just before its frame does. */
  let left: EventTarget | null = null;
  const isNowhere = () => document.activeElement === document.body;
  const leave = ({ target }: Event) => {
    left = target;
    setTimeout(() => {
      left = null;
    });
  };
  addEventListener('focusout', leave, { capture: true });
  addEventListener('blur', () => {
    if (hasKeyboard) focused = isNowhere() ? left : document.activeElement;
    hasKeyboard = false;
  });
  const forget = () => {
    focused = null;
  };
  addEventListener('pointerdown', forget, { capture: true });
  const giveBack = () => {
    const owner = isNowhere() ? focused : document.activeElement;
    if (!hasKeyboard || !(owner instanceof HTMLElement)) return;
    // The page still names a frame that has lost it to the page itself.
    if (owner instanceof HTMLIFrameElement) owner.blur();
    owner.focus({ focusVisible: false });
  };
  addEventListener('focus', () => {
    hasKeyboard = true;
    // Until this is over, the browser gives it to nobody else.
    setTimeout(giveBack);
  });
}

function followTitle(): void {
  let told = '';
  const follow = () => {
    const title = document.title.slice(0, LONGEST_TITLE);
    if (title !== told) tell({ type: 'title', title });
    told = title;
  };
  addEventListener('DOMContentLoaded', () => {
    follow();
    const changes = { childList: true, subtree: true, characterData: true };
    if (document.head) new MutationObserver(follow).observe(document.head, changes);
  });
}
