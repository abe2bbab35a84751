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
import { shareKeyboard } from './keyboard.ts';
import { reportControls } from './page-controls.ts';
import { createReceiver } from './receiver.ts';
import { separateClipboard } from './separate-clipboard.ts';
import { interceptShortcuts, pressedKey } from './shortcuts.ts';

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
Object.assign(
  globalThis,
  shareKeyboard((report) => send({ type: 'keyboard', report })),
);
// Frames have no bridge.
if (window === window.top) {
  if (!options.bridge) {
    followTitle();
    blockNewWindowForms((address) => send({ type: 'form', address }));
  } else if (location.protocol.startsWith('http')) {
    // The browser's error page, and the empty one after it, are left at once. A dialog that is
    // still open there can crash the browser, so they get no bridge.
    connectPageWorld(options.bridge);
  }
  blockExternalNavigations((address) => send({ type: 'program', address }));
  if (options.movesWindow) reportControls((boxes) => send({ type: 'controls', boxes }));
} else blockMailLinks();
if (options.shortcuts) {
  interceptShortcuts(options.shortcuts, (key) => send({ type: 'shortcut', key }));
}
if (!options.bridge) {
  Object.assign(globalThis, {
    separateClipboard: separateClipboard((text) => send({ type: 'copied', text })),
  });
}
interceptWheelZoom((larger) => send({ type: 'wheel-zoom', larger }), options);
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
