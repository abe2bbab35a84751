import type { Bounds } from '../../platform.ts';
import type {
  PageBeginning,
  PageMessage,
  PrivateWorldOptions,
  ProcessMessage,
} from '../bridge-channel.ts';
import { decodePlainData, encodePlainData } from '../plain-data.ts';
import { refuseBrowserCommands } from './browser-commands.ts';

/** Given by the process, as this script's surroundings. */
declare const options: PrivateWorldOptions;
/** The browser's way to the process, which exists in this world alone. */
declare const tellProcess: (text: string) => void;

const CONTROLS =
  'a, button, input, select, textarea, summary, video, canvas, iframe, [role=button], [role=tab], ' +
  '[role=menuitem], [contenteditable], [tabindex], [data-ravk-no-drag]';
/** A little more than the strip that moves the window, so that its controls are known in time. */
const TOP_HEIGHT = 90;

function tell(message: PageMessage): void {
  tellProcess(encodePlainData(message));
}

// A frame in the page gets no bridge.
if (window === window.top) {
  connectPageWorld();
  followFocus();
  if (options.movesWindow) followControls();
}
refuseBrowserCommands();

function connectPageWorld(): void {
  const answer = prompt(options.beginning);
  if (answer === null) return;
  const beginning = decodePlainData(answer) as PageBeginning;
  const handOver = (event: Event) => {
    event.stopImmediatePropagation();
    const port = (event as MessageEvent).ports[0];
    if (!port) return;
    port.onmessage = ({ data }) => tell(data);
    Object.assign(globalThis, {
      receive: (text: string) => port.postMessage(decodePlainData(text) as ProcessMessage),
    });
    dispatchEvent(new MessageEvent(options.handOver, { data: beginning }));
  };
  addEventListener(options.handOver, handOver, { once: true, capture: true });
}

function followFocus(): void {
  const follow = () => tell({ type: 'focus', focused: document.hasFocus() });
  addEventListener('focus', follow);
  addEventListener('blur', follow);
  follow();
}

/** The window is moved by the top of the page, except where the page has something to press. */
function followControls(): void {
  let told = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    timer = undefined;
    const boxes: Bounds[] = [];
    for (const control of document.querySelectorAll(CONTROLS)) {
      const { x, y, width, height } = control.getBoundingClientRect();
      if (y >= TOP_HEIGHT || y + height <= 0 || width === 0) continue;
      // In device pixels, which do not change with the page's zoom.
      const scale = devicePixelRatio;
      boxes.push({ x: x * scale, y: y * scale, width: width * scale, height: height * scale });
    }
    const text = JSON.stringify(boxes);
    if (text !== told) tell({ type: 'controls', boxes });
    told = text;
  };
  const soon = () => {
    if (timer === undefined) timer = setTimeout(follow, 50);
  };
  addEventListener('load', soon);
  addEventListener('resize', soon);
  addEventListener('click', soon);
  addEventListener(
    'pointermove',
    ({ clientY }) => {
      if (clientY < TOP_HEIGHT) soon();
    },
    { passive: true },
  );
}
