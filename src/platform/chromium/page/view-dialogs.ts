import type { PageDialog, ViewEvent, ViewOperations } from '../outer-channel.ts';
import { createMessageDialog } from './message-dialog.ts';
import { isInView } from './window-state.ts';

/** The latest dialog of each view, as the browser has it. */
const heldBack = new WeakMap<HTMLElement, object>();
/** By then a move has begun, or it never will. */
const MOVE_LIMIT = 1000;

/** What the page in a view tells or asks the person, above that view. */
export interface ViewDialogs
  extends Pick<ViewOperations, 'showDialog' | 'closeDialog' | 'leavePage'> {
  /** View or window have another place, or none. */
  follow(): void;
  /** Gives it the keyboard; false without one. */
  focus(): boolean;
}

/** As the browser's element has it; missing in the library of types. */
interface DialogEvent extends Event {
  readonly dialog: object;
}
interface LoadEvent extends Event {
  readonly isTopLevel: boolean;
}

interface ShownDialog {
  /** Lies over the view alone, so that the rest of the window can still be used. */
  readonly cover: HTMLElement;
  focus(): void;
}

export function createViewDialogs(
  view: HTMLElement,
  /** Where it lies in the window. */
  box: HTMLElement,
  options: {
    readonly isUntrusted: boolean;
    readonly report: (event: ViewEvent) => void;
  },
): ViewDialogs {
  const { isUntrusted, report } = options;
  let shown: ShownDialog | undefined;
  let moving = false;
  let leavingUntil = 0;

  const isSeen = () =>
    isInView() &&
    ['page', 'in'].includes(box.dataset.layer ?? '') &&
    box.style.pointerEvents !== 'none';

  // What is held back waits for the process. When a stranger's page is left meanwhile, that can end the
  // browser; so only what a person is shown is held back, and the element answers the rest as we would.
  view.addEventListener('dialog', (event) => {
    const leaving = moving || performance.now() < leavingUntil;
    if (isUntrusted && (leaving || !isSeen())) return;
    event.preventDefault();
    // The element answers as well once nobody has this any more.
    heldBack.set(view, (event as DialogEvent).dialog);
  });
  for (const name of ['loadstart', 'loadcommit', 'loadabort']) {
    view.addEventListener(name, (event) => {
      if (!(event as LoadEvent).isTopLevel) return;
      moving = name === 'loadstart';
      leavingUntil = 0;
    });
  }

  function close(hadKeyboard = shown?.cover.contains(document.activeElement)): void {
    shown?.cover.remove();
    shown = undefined;
    if (hadKeyboard) view.focus();
  }

  function follow(): void {
    if (!shown) return;
    if (isSeen()) {
      shown.cover.dataset.layer = box.dataset.layer;
      shown.cover.style.cssText = box.style.cssText;
      return;
    }
    close();
    report({ type: 'dialog', button: undefined, text: '' });
  }

  return {
    showDialog(dialog) {
      close();
      if (!isSeen()) return false;
      const opened = createDialog(dialog, (button, text) => {
        if (shown !== opened) return;
        close(true);
        report({ type: 'dialog', button, text });
      });
      shown = opened;
      follow();
      document.body.append(opened.cover);
      if (dialog.takesKeyboard) opened.focus();
      return true;
    },
    closeDialog: () => close(),
    leavePage() {
      leavingUntil = performance.now() + MOVE_LIMIT;
      close();
    },
    follow,
    focus() {
      shown?.focus();
      return shown !== undefined;
    },
  };
}

function createDialog(
  { message, field }: PageDialog,
  onAnswer: (button: number, text: string) => void,
): ShownDialog {
  const { element: dialog, answer } = createMessageDialog(message);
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
    // With these keys an input method's choice is made, too.
    if (event.isComposing) return;
    if (event.key === 'Escape') dialog.close();
    if (event.key === 'Tab') {
      event.preventDefault();
      focusNext(dialog, event.shiftKey ? -1 : 1);
    }
    if (event.key !== 'Enter') return;
    // Who still holds the key has pressed it for the page.
    if (event.repeat) event.preventDefault();
    else if (event.target === input) choice?.click();
  });
  // A click beside the controls, or on the page that waits for the answer, must not take the keyboard away.
  cover.addEventListener('mousedown', (event) => {
    if (event.target instanceof Element && event.target.matches('button, input')) return;
    event.preventDefault();
    focus();
  });
  void answer.then((button) => onAnswer(button, input.value));
  // Its own ways to open would take the keyboard.
  dialog.open = true;
  return { cover, focus };
}

/** Moves the focus to the next control, and from the last one to the first. A text that scrolls counts, too. */
function focusNext(dialog: HTMLElement, step: 1 | -1): void {
  const controls = [...dialog.querySelectorAll<HTMLElement>('.detail, input, button')].filter(
    ({ tabIndex, scrollHeight, clientHeight }) => tabIndex >= 0 || scrollHeight > clientHeight,
  );
  const current = controls.findIndex((control) => control.matches(':focus'));
  controls.at((current + step) % controls.length)?.focus();
}
