import type { Bounds } from '../../platform.ts';
import type {
  Placement,
  ShellEvent,
  ShellLook,
  ShellOperations,
  ShellOptions,
  WindowState,
} from '../shell-channel.ts';
import { createMessageDialog } from './message-dialog.ts';
import { shellStyle } from './shell-style.ts';

/** Given by the process, as this script's surroundings. */
declare const options: ShellOptions;
/** The way to the process. */
declare const tellProcess: (text: string) => void;

/** Missing in the library of types. */
declare const getScreenDetails: () => Promise<
  EventTarget & {
    readonly screens: readonly (Screen & {
      readonly availLeft: number;
      readonly availTop: number;
    })[];
  }
>;

/** The browser's element for an embedded view; it has no types of its own yet. */
interface ControlledFrame extends HTMLElement {
  src: string;
  setZoom(factor: number): Promise<void>;
}
interface PermissionRequest {
  allow(): void;
  deny(): void;
}
interface ControlledFrameEvents {
  readonly newwindow: {
    readonly targetUrl: string;
    readonly window: { discard(): void };
  };
  readonly permissionrequest: {
    readonly permission: string;
    readonly request: PermissionRequest & { readonly url?: string; readonly origin?: string };
  };
  readonly zoomchange: { readonly newZoomFactor: number };
  readonly dialog: unknown;
}

const STATES: readonly WindowState[] = ['normal', 'minimized', 'maximized', 'fullscreen'];
const ALONE_WIDTH = 480;
/** A window that has its size already is not told of it. */
const RESIZE_LIMIT = 400;
/** Moves the window where the page has no controls. */
const DRAG_HEIGHT = 36;
/** As high as the window's buttons, which the browser draws. */
const TITLE_BAR_HEIGHT = 28;

function tell(event: ShellEvent): void {
  tellProcess(JSON.stringify(event));
}

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name);
  made.className = className;
  return made;
}

document.title = options.name;
const themeColor = document.querySelector('meta') ?? document.createElement('meta');
const style = document.createElement('style');
style.textContent = shellStyle;
document.head.append(style);

const dragStrip = element('div', 'drag-strip');
dragStrip.style.height = `${options.titleBar ? TITLE_BAR_HEIGHT : DRAG_HEIGHT}px`;
const pageControls = element('div', 'page-controls');
const view = document.createElement('controlledframe') as ControlledFrame;
view.setAttribute('partition', 'persist:main');
view.src = options.viewAddress;
if (options.titleBar) {
  dragStrip.textContent = options.name;
  view.style.top = `${TITLE_BAR_HEIGHT}px`;
}
document.body.replaceChildren(dragStrip, pageControls, view);

function onView<Name extends keyof ControlledFrameEvents>(
  name: Name,
  listener: (event: Event & ControlledFrameEvents[Name]) => void,
): void {
  view.addEventListener(name, (event) => listener(event as Event & ControlledFrameEvents[Name]));
}

const permissionRequests = new Map<number, PermissionRequest>();
let permissionQuestions = 0;

// Without this the element answers the page's dialogs by itself, and the process's answer is lost.
onView('dialog', (event) => event.preventDefault());
onView('newwindow', (event) => {
  event.preventDefault();
  tell({ type: 'new-window', address: event.targetUrl });
  event.window.discard();
});
onView('permissionrequest', (event) => {
  event.preventDefault();
  permissionQuestions += 1;
  permissionRequests.set(permissionQuestions, event.request);
  tell({
    type: 'permission',
    question: permissionQuestions,
    permission: event.permission,
    address: event.request.url ?? event.request.origin ?? '',
  });
});
onView('zoomchange', ({ newZoomFactor }) => tell({ type: 'zoom', factor: newZoomFactor }));

let placement: Placement | undefined;
let appeared = false;
let following: ReturnType<typeof setTimeout> | undefined;

/** State and size change one after the other; half a change would be taken for another one. */
function followWindow(): void {
  clearTimeout(following);
  following = setTimeout(() => {
    const state = STATES.find((name) => matchMedia(`(display-state: ${name})`).matches);
    // A minimised window says that it has no size.
    const bounds =
      !appeared || outerWidth === 0
        ? undefined
        : { x: screenX, y: screenY, width: outerWidth, height: outerHeight };
    tell({ type: 'window', state: state ?? 'normal', bounds });
  }, 120);
}

let settling: ReturnType<typeof setTimeout> | undefined;

/** The system lets a person make the window as small as they like. */
function keepMinimum(): void {
  clearTimeout(settling);
  settling = setTimeout(() => {
    if (!placement || !appeared || outerWidth === 0) return;
    const width = Math.max(outerWidth, placement.minimumWidth);
    const height = Math.max(outerHeight, placement.minimumHeight);
    if (width > outerWidth || height > outerHeight) resizeTo(width, height);
  }, 300);
}

for (const name of ['move', 'resize']) addEventListener(name, followWindow);
for (const name of ['focus', 'blur']) {
  addEventListener(name, () => tell({ type: 'focus', focused: document.hasFocus() }));
}
addEventListener('resize', keepMinimum);
for (const name of STATES) {
  matchMedia(`(display-state: ${name})`).addEventListener('change', ({ matches }) => {
    if (matches) followWindow();
  });
}
// The keyboard belongs to the page, also when the window comes forward.
addEventListener('focus', () => {
  if (!document.querySelector('dialog[open]')) view.focus();
});
// None of the browser's own shortcuts has a meaning in this window.
addEventListener('keydown', (event) => {
  const typing = event.key === 'Tab' || event.key === 'Enter' || event.key === 'Escape';
  if (!typing && event.key !== ' ') event.preventDefault();
});
addEventListener('contextmenu', (event) => event.preventDefault());

const darkSystem = matchMedia('(prefers-color-scheme: dark)');
darkSystem.addEventListener('change', () =>
  tell({ type: 'system-theme', dark: darkSystem.matches }),
);
tell({ type: 'system-theme', dark: darkSystem.matches });
tell({ type: 'focus', focused: document.hasFocus() });

function setLook({ dark, background }: ShellLook): void {
  document.documentElement.style.colorScheme = dark ? 'dark' : 'light';
  document.documentElement.style.background = background;
  // The browser takes the colour of the window's edge and buttons from it.
  themeColor.content = background;
}

/** A colour as it looks behind a message. */
function dimmed(color: string): string {
  return color.replace(/[\da-f]{2}/gi, (part) =>
    Math.round(Number.parseInt(part, 16) * 0.7)
      .toString(16)
      .padStart(2, '0'),
  );
}

const operations: ShellOperations = {
  prepare(wanted) {
    placement = wanted;
    view.style.width = `${wanted.width}px`;
    view.style.height = `${wanted.height}px`;
  },
  async appear() {
    if (!placement) return;
    const { width, height, position } = placement;
    appeared = true;
    view.style.width = '';
    view.style.height = '';
    resizeTo(width, height);
    if (position) moveTo(position.x, position.y);
    else moveTo((screen.availWidth - width) / 2, (screen.availHeight - height) / 2);
    await new Promise((resolve) => {
      addEventListener('resize', resolve, { once: true });
      setTimeout(resolve, RESIZE_LIMIT);
    });
  },
  tellWindow: followWindow,
  setLook,
  async showMessageAlone(message, look) {
    setLook(look);
    document.body.className = 'alone';
    const dialog = createMessageDialog(message);
    document.body.replaceChildren(dragStrip, dialog.element);
    const answer = dialog.ask();
    const { scrollHeight } = dialog.element;
    resizeTo(ALONE_WIDTH, scrollHeight + outerHeight - innerHeight);
    moveTo((screen.availWidth - ALONE_WIDTH) / 2, (screen.availHeight - scrollHeight) / 3);
    return answer;
  },
  setZoom: (factor) => view.setZoom(factor),
  focusPage: () => view.focus(),
  setPageControls(boxes: readonly Bounds[]) {
    pageControls.replaceChildren(
      ...boxes.map(({ x, y, width, height }) => {
        const box = element('div', 'page-control');
        box.style.cssText = `left:${x}px;top:${y}px;width:${width}px;height:${height}px`;
        return box;
      }),
    );
  },
  answerPermission(question, allowed) {
    const request = permissionRequests.get(question);
    permissionRequests.delete(question);
    if (allowed) request?.allow();
    else request?.deny();
  },
  async showMessage(message) {
    const dialog = createMessageDialog(message);
    document.body.append(dialog.element);
    const { content } = themeColor;
    themeColor.content = dimmed(content);
    const answer = await dialog.ask();
    themeColor.content = content;
    dialog.element.remove();
    view.focus();
    return answer;
  },
  writeClipboard: (text) => navigator.clipboard.writeText(text),
  async workAreas() {
    const details = await getScreenDetails();
    const areas = () =>
      details.screens.map((screen) => ({
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      }));
    details.addEventListener('screenschange', () => tell({ type: 'work-areas', areas: areas() }));
    return areas();
  },
};
Object.assign(globalThis, { shell: operations });
