import type { Bounds, WindowColors } from '../../platform.ts';
import type { OuterOperations, OuterPageOptions } from '../outer-channel.ts';
import { isBrowserShortcut } from './browser-commands.ts';
import { toInterceptedKey } from './intercepted-keys.ts';
import { createMenuButton, showMenu } from './menu.ts';
import { createMessageDialog } from './message-dialog.ts';
import { sendOuterEvent } from './outer-event.ts';
import { outerStyle } from './outer-style.ts';
import { pressedKey } from './shortcuts.ts';
import { followTyping } from './typing.ts';
import { findView, focusPage, openView, returnFocusToDialog } from './views.ts';
import { followWorkAreas, windowOperations } from './window-state.ts';
import { undoWindowZoom } from './window-zoom.ts';

/** Given by the process, as this script's surroundings. */
declare const options: OuterPageOptions;

/** Where a page without a title bar above it moves the window, except by its controls. */
const DRAG_HEIGHT = 36;
/** As high as the window's buttons, which the browser draws. */
const TITLE_BAR_HEIGHT = 28;
const ALONE_WIDTH = 480;

document.title = options.name;
// The browser is started in the app's language.
document.documentElement.lang = navigator.language;
const themeColor = document.querySelector('meta') ?? document.createElement('meta');
let background = '';
const style = document.createElement('style');
style.textContent = outerStyle;
document.head.append(style);

const dragStrip = part('drag-strip');
const pageControls = part('page-controls');
dragStrip.style.height = `${options.titleBar ? TITLE_BAR_HEIGHT : DRAG_HEIGHT}px`;
if (options.titleBar) {
  dragStrip.textContent = options.name;
  document.body.style.setProperty('--page-top', `${TITLE_BAR_HEIGHT}px`);
}
document.body.classList.toggle('over-page', !options.titleBar);
document.body.classList.toggle('real-mac', navigator.platform.startsWith('Mac'));
document.body.replaceChildren(dragStrip, pageControls);
if (options.menuButton)
  document.body.append(createMenuButton(() => sendOuterEvent({ type: 'menu' })));

// Also when the window comes forward.
addEventListener('focus', () => {
  if (!document.querySelector('dialog:modal') && !inPageDialog(document.activeElement)) focusPage();
});
// A page can take it from what has opened over it since: it was given it a moment ago, or a quick hand has
// clicked once more where the page still was. That click has to be over first.
addEventListener('blur', () => {
  setTimeout(() => {
    const opened = document.querySelector<HTMLElement>('dialog:modal');
    const buttons = [...(opened?.querySelectorAll('button') ?? [])];
    // Whoever only turns to another program comes back to the button that they had reached.
    const reached = buttons.find((button) => button === document.activeElement);
    const rightful = reached ?? buttons.find(({ autofocus }) => autofocus) ?? opened;
    // One that has it as far as this document knows would not take it again.
    rightful?.blur();
    rightful?.focus();
    if (!opened) returnFocusToDialog();
  });
});
addEventListener('keydown', (event) => {
  const typed = inPageDialog(event.target);
  // On its way between two views the keyboard is nowhere.
  if (event.target instanceof Element && event.target.matches('body, controlledframe')) {
    sendOuterEvent({ type: 'stray-key', ...toInterceptedKey(event) });
  }
  if (typed ? !isBrowserShortcut(event) : ['Tab', 'Enter', 'Escape', ' '].includes(event.key)) {
    return;
  }
  // The rest are commands to the browser, which have no meaning in this window.
  event.preventDefault();
  if (typed) sendOuterEvent({ type: 'key', pressed: pressedKey(event) });
});
followTyping((typing) => sendOuterEvent({ type: 'typing', typing }));
const refuseZoom = (event: WheelEvent) => {
  if (event.ctrlKey) event.preventDefault();
};
addEventListener('wheel', refuseZoom, { passive: false });
addEventListener('resize', undoWindowZoom);
undoWindowZoom();
addEventListener('contextmenu', (event) => event.preventDefault());

function inPageDialog(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('.page-dialog') !== null;
}

function part(className: string): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  return element;
}

function setColors(look: WindowColors): void {
  background = look.background;
  document.documentElement.style.colorScheme = look.dark ? 'dark' : 'light';
  document.documentElement.style.background = background;
  colorEdge();
}

/** The browser takes the colour of the window's edge and buttons from it. */
function colorEdge(): void {
  const behindMessage = document.querySelector('[role=alertdialog]:modal') !== null;
  themeColor.content = behindMessage ? dimmed(background) : background;
}

/** A colour as it looks behind a message. */
function dimmed(color: string): string {
  return color.replace(/[\da-f]{2}/gi, (part) =>
    Math.round(Number.parseInt(part, 16) * 0.7)
      .toString(16)
      .padStart(2, '0'),
  );
}

const operations: OuterOperations = {
  ...windowOperations,
  setColors,
  openView,
  setPageControls(boxes: readonly Bounds[]) {
    pageControls.replaceChildren(
      ...boxes.map(({ x, y, width, height }) => {
        const control = part('page-control');
        const scale = devicePixelRatio * document.body.currentCSSZoom;
        const length = (pixels: number) => `${pixels / scale}px`;
        Object.assign(control.style, {
          left: length(x),
          top: length(y),
          width: length(width),
          height: length(height),
        });
        return control;
      }),
    );
  },
  async showMenu(rows, place) {
    const chosen = await showMenu(rows, place);
    focusPage();
    return chosen;
  },
  async showMessage(message) {
    const dialog = createMessageDialog(message);
    document.body.append(dialog.element);
    dialog.element.showModal();
    colorEdge();
    const answer = await dialog.answer;
    dialog.element.remove();
    colorEdge();
    focusPage();
    return answer;
  },
  async showMessageAlone(message, look) {
    setColors(look);
    const dialog = createMessageDialog(message);
    document.body.className = 'alone';
    document.body.append(dialog.element);
    dialog.element.showModal();
    const { scrollHeight } = dialog.element;
    resizeTo(ALONE_WIDTH, scrollHeight + outerHeight - innerHeight / document.body.currentCSSZoom);
    moveTo((screen.availWidth - ALONE_WIDTH) / 2, (screen.availHeight - scrollHeight) / 3);
    return dialog.answer;
  },
  workAreas: followWorkAreas,
};
Object.assign(globalThis, { outer: operations, view: findView });
