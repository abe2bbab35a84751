import { behindBackdrop } from '../../../common/backdrop.ts';
import palette from '../../../common/palette.css' with { type: 'text' };
import type { Bounds, WindowColors } from '../../platform.ts';
import type { OuterOperations, OuterPageOptions } from '../outer-channel.ts';
import { isBrowserShortcut } from './browser-commands.ts';
import { toInterceptedKey } from './intercepted-keys.ts';
import { createMenuButton, showMenu } from './menu.ts';
import { createMessageDialog } from './message-dialog.ts';
import css from './outer.css' with { type: 'text' };
import { sendOuterEvent } from './outer-event.ts';
import { pressedKey } from './shortcuts.ts';
import { reportTyping } from './typing.ts';
import { findView, openView, returnFocusToDialog, setTabOrder } from './views.ts';
import { createWindowButtons } from './window-buttons.ts';
import { followWorkAreas, windowOperations } from './window-state.ts';
import { undoWindowZoom } from './window-zoom.ts';

/** Provided by the code around this script. */
declare const options: OuterPageOptions;

/**
 * Height of the area at the top of a page without a title bar by which the user moves the window.
 */
const DRAG_HEIGHT = 36;
/** Height of the window's buttons, which the browser draws. */
const TITLE_BAR_HEIGHT = 28;
/** Some versions of the browser change `outerWidth` only some 10 ms after the resize event. */
const OUTER_WIDTH_DELAY_MS = 100;
/** Width of a window that only shows a message. */
const ALONE_WIDTH = 480;

document.title = options.name;
document.documentElement.lang = navigator.language;
const themeColor = document.querySelector('meta') ?? document.createElement('meta');
let background = '';
const style = document.createElement('style');
style.textContent = palette + css;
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
// As an "application", the controls are read when the focus comes to them from a view. In a document,
// some screen readers would stay silent.
const controls = part('controls');
controls.role = 'application';
document.body.replaceChildren(dragStrip, pageControls, controls);
if (options.menuButton) controls.append(createMenuButton(() => sendOuterEvent({ type: 'menu' })));
if (options.windowButtons) controls.append(createWindowButtons());

// After a click on a button, the user continues to type where they were.
controls.addEventListener('mousedown', (event) => event.preventDefault());
let focusedButton: HTMLElement | undefined;
controls.addEventListener('focusin', ({ target }) => {
  if (!(target instanceof HTMLElement) || target.closest('dialog')) return;
  focusedButton = target;
  sendOuterEvent({ type: 'button-focus' });
});
// This also happens when the window itself receives the focus. The browser focuses a button or the next
// view only after this event.
addEventListener('focus', () => {
  setTimeout(() => {
    const isUnused = document.activeElement?.matches('body, controlledframe');
    if (isUnused && document.hasFocus() && !document.querySelector('dialog:modal'))
      sendOuterEvent({ type: 'unused-focus' });
  });
});
// A page can take the focus from a message or menu that has just opened over it: because it
// received the focus a moment ago, or because of a quick second click. The timer waits for the end
// of that click.
addEventListener('blur', () => {
  setTimeout(() => {
    const modal = document.querySelector<HTMLElement>('dialog:modal');
    const buttons = [...(modal?.querySelectorAll('button') ?? [])];
    // A user who switches to another program returns to the same button.
    const current = buttons.find((button) => button === document.activeElement);
    const target = current ?? buttons.find(({ autofocus }) => autofocus) ?? modal;
    // This document still considers the element focused, and would otherwise ignore `focus()`.
    target?.blur();
    target?.focus();
    if (!modal) returnFocusToDialog();
  });
});
addEventListener('keydown', (event) => {
  const isInDialog = inPageDialog(event.target);
  // While the focus moves between two views, neither of them receives the key. It is sent again.
  if (event.target instanceof Element && event.target.matches('body, controlledframe')) {
    sendOuterEvent({ type: 'stray-key', ...toInterceptedKey(event) });
  } else if (
    isInDialog ? !isBrowserShortcut(event) : ['Tab', 'Enter', 'Escape', ' '].includes(event.key)
  ) {
    return;
  }
  // All other keys would be shortcuts of the browser.
  event.preventDefault();
  if (isInDialog) sendOuterEvent({ type: 'key', pressed: pressedKey(event) });
});
const reportOpened = reportTyping(
  (typing) => sendOuterEvent({ type: 'typing', typing }),
  () => document.querySelector('dialog:modal') !== null,
);
const refuseZoom = (event: WheelEvent) => {
  if (event.ctrlKey) event.preventDefault();
};
addEventListener('wheel', refuseZoom, { passive: false });
// Until `outerWidth` has changed, too, a larger or smaller window looks like a zoomed one.
addEventListener('resize', () => setTimeout(undoWindowZoom, OUTER_WIDTH_DELAY_MS));
// A pinch in any view also zooms the window with its title bar. Only the process can undo that.
visualViewport?.addEventListener('resize', () => {
  if (visualViewport?.scale !== 1) sendOuterEvent({ type: 'pinch' });
});
addEventListener('contextmenu', (event) => event.preventDefault());

function inPageDialog(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('.page-dialog') !== null;
}

function part(className: string): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  return element;
}

function setColors(colors: WindowColors): void {
  background = colors.background;
  document.documentElement.style.colorScheme = colors.dark ? 'dark' : 'light';
  document.documentElement.style.background = background;
  updateThemeColor();
}

/** Sets the theme color, which the browser uses for the window's edge and buttons. */
function updateThemeColor(): void {
  const isBehindMessage = document.querySelector('[role=alertdialog]:modal') !== null;
  themeColor.content = isBehindMessage ? behindBackdrop(background) : background;
}

/**
 * Call before a menu or a message opens. When it closes, the browser would focus the element that had
 * the focus before. That may be a view that the user has left by a click.
 */
function forgetFocus(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

const operations: OuterOperations = {
  ...windowOperations,
  setColors,
  setLanguage(tag) {
    document.documentElement.lang = tag;
    dispatchEvent(new Event('languagechange'));
  },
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
  focusButton() {
    setTabOrder();
    focusedButton?.focus({ focusVisible: true });
  },
  showMenu(rows, position) {
    forgetFocus();
    reportOpened();
    return showMenu(controls, rows, position);
  },
  async showMessage(message) {
    const dialog = createMessageDialog(message);
    document.body.append(dialog.element);
    forgetFocus();
    dialog.element.showModal();
    reportOpened();
    updateThemeColor();
    const choice = await dialog.clickedButton;
    dialog.element.remove();
    updateThemeColor();
    sendOuterEvent({ type: 'unused-focus' });
    return choice;
  },
  async showMessageAlone(message, colors) {
    setColors(colors);
    const dialog = createMessageDialog(message);
    document.body.className = 'alone';
    document.body.append(dialog.element);
    dialog.element.showModal();
    const { scrollHeight } = dialog.element;
    resizeTo(ALONE_WIDTH, scrollHeight + outerHeight - innerHeight / document.body.currentCSSZoom);
    moveTo((screen.availWidth - ALONE_WIDTH) / 2, (screen.availHeight - scrollHeight) / 3);
    return dialog.clickedButton;
  },
  workAreas: followWorkAreas,
};
Object.assign(globalThis, { outer: operations, view: findView });
