import type { PageDialog, ViewEvent, ViewOperations } from '../outer-channel.ts';
import { createMessageDialog } from './message-dialog.ts';
import { isInView } from './window-state.ts';

/** What the page in a view tells or asks the person, above that view. */
export interface ViewDialogs extends Pick<ViewOperations, 'showDialog' | 'closeDialog'> {
  /** View or window have another place, or none. */
  follow(): void;
  /** Gives it the keyboard; false without one. */
  focus(): boolean;
}

interface ShownDialog {
  /** Lies over the view alone, so that the rest of the window can still be used. */
  readonly cover: HTMLElement;
  focus(): void;
}

export function createViewDialogs(
  view: HTMLElement,
  report: (event: ViewEvent) => void,
): ViewDialogs {
  let shown: ShownDialog | undefined;

  const isSeen = () =>
    isInView() &&
    ['page', 'in'].includes(view.dataset.layer ?? '') &&
    view.style.pointerEvents !== 'none';

  function close(hadKeyboard = shown?.cover.contains(document.activeElement)): void {
    shown?.cover.remove();
    shown = undefined;
    if (hadKeyboard) view.focus();
  }

  function follow(): void {
    if (!shown) return;
    if (isSeen()) {
      shown.cover.dataset.layer = view.dataset.layer;
      shown.cover.style.cssText = view.style.cssText;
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
