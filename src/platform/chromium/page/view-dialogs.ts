import type { PageDialog, ViewEvent, ViewOperations } from '../outer-channel.ts';
import { createMessageDialog } from './message-dialog.ts';
import { sendOuterEvent } from './outer-event.ts';
import { isInView } from './window-state.ts';

/**
 * The browser's object for the latest dialog of each view. Without a reference, the browser would
 * close the dialog.
 */
const openDialogs = new WeakMap<HTMLElement, object>();
/** Time for a navigation to start. */
const NAVIGATION_START_TIMEOUT_MS = 1000;

/** Shows the dialogs of the page in a view, above that view. */
export interface ViewDialogs
  extends Pick<ViewOperations, 'showDialog' | 'closeDialog' | 'leavePage'> {
  /** Call when the view or the window was moved, shown or hidden. */
  updatePosition(): void;
  /** Gives the focus to the open dialog. Returns false if there is none. */
  focus(): boolean;
}

/** Event of the browser's element. TypeScript has no type for it yet. */
interface DialogEvent extends Event {
  readonly dialog: object;
}
interface LoadEvent extends Event {
  readonly isTopLevel: boolean;
}

interface ShownDialog {
  readonly id: number;
  /** Covers only the view, so that the user can still work with the rest of the window. */
  readonly cover: HTMLElement;
  focus(): void;
}

export function createViewDialogs(
  view: HTMLElement,
  /** Positions the view in the window. */
  box: HTMLElement,
  options: {
    readonly isUntrusted: boolean;
    readonly report: (event: ViewEvent) => void;
  },
): ViewDialogs {
  const { isUntrusted, report } = options;
  let shown: ShownDialog | undefined;
  let isNavigating = false;
  let leavingUntil = 0;

  const isVisible = () =>
    isInView() &&
    ['page', 'in'].includes(box.dataset.layer ?? '') &&
    box.style.pointerEvents !== 'none';

  // After `preventDefault`, a dialog waits for the process. If a web page is left meanwhile, the
  // browser can crash. So a dialog of a web page only waits if the user can see it. The browser closes
  // all others by itself, in the same way as the app would.
  view.addEventListener('dialog', (event) => {
    const leaving = isNavigating || performance.now() < leavingUntil;
    if (isUntrusted && (leaving || !isVisible())) return;
    event.preventDefault();
    // The browser closes the dialog when this object is garbage-collected.
    openDialogs.set(view, (event as DialogEvent).dialog);
  });
  for (const name of ['loadstart', 'loadcommit', 'loadabort']) {
    view.addEventListener(name, (event) => {
      if (!(event as LoadEvent).isTopLevel) return;
      isNavigating = name === 'loadstart';
      leavingUntil = 0;
    });
  }

  function close(hadFocus = shown?.cover.contains(document.activeElement)): void {
    shown?.cover.remove();
    shown = undefined;
    if (hadFocus) sendOuterEvent({ type: 'unused-focus' });
  }

  function updatePosition(): void {
    if (!shown) return;
    if (isVisible()) {
      shown.cover.dataset.layer = box.dataset.layer;
      shown.cover.style.cssText = box.style.cssText;
      return;
    }
    const { id } = shown;
    close();
    report({ type: 'dialog', id, button: undefined, text: '' });
  }

  return {
    showDialog(dialog) {
      close();
      if (!isVisible()) return false;
      const opened = createDialog(dialog, (button, text) => {
        if (shown !== opened) return;
        close(true);
        report({ type: 'dialog', id: dialog.id, button, text });
      });
      shown = opened;
      updatePosition();
      opened.cover.addEventListener('focusin', () => report({ type: 'dialog-focus' }));
      document.body.append(opened.cover);
      if (dialog.takesFocus) opened.focus();
      return true;
    },
    closeDialog: () => close(),
    leavePage() {
      leavingUntil = performance.now() + NAVIGATION_START_TIMEOUT_MS;
      close();
    },
    updatePosition,
    focus() {
      shown?.focus();
      return shown !== undefined;
    },
  };
}

function createDialog(
  { id, message, field }: PageDialog,
  onAnswer: (button: number, text: string) => void,
): ShownDialog {
  const { element: dialog, clickedButton } = createMessageDialog(message);
  const cover = document.createElement('div');
  cover.className = 'page-dialog';
  cover.append(dialog);

  const choice = dialog.querySelector<HTMLElement>('button.default');
  const input = document.createElement('input');
  if (field !== undefined) {
    input.value = field;
    input.ariaLabel = message.detail;
    input.select();
    dialog.querySelector('.buttons')?.before(input);
  }
  const focus = () => (field === undefined ? choice : input)?.focus();

  dialog.addEventListener('keydown', (event) => {
    // These keys also choose a suggestion of an input method.
    if (event.isComposing) return;
    if (event.key === 'Escape') dialog.close();
    if (event.key === 'Tab') {
      event.preventDefault();
      focusNext(dialog, event.shiftKey ? -1 : 1);
    }
    if (event.key !== 'Enter') return;
    // A key that is still held down was meant for the page.
    if (event.repeat) event.preventDefault();
    else if (event.target === input) choice?.click();
  });
  // A click next to the controls, or on the waiting page, must not take the focus away.
  cover.addEventListener('mousedown', (event) => {
    if (event.target instanceof Element && event.target.matches('button, input')) return;
    event.preventDefault();
    focus();
  });
  void clickedButton.then((button) => onAnswer(button, input.value));
  // `show()` would move the focus.
  dialog.open = true;
  return { id, cover, focus };
}

/**
 * Moves the focus to the next control, and from the last one to the first. A text that scrolls
 * counts, too.
 */
function focusNext(dialog: HTMLElement, step: 1 | -1): void {
  const controls = [...dialog.querySelectorAll<HTMLElement>('.detail, input, button')].filter(
    ({ tabIndex, scrollHeight, clientHeight }) => tabIndex >= 0 || scrollHeight > clientHeight,
  );
  const current = controls.findIndex((control) => control.matches(':focus'));
  controls.at((current + step) % controls.length)?.focus();
}
