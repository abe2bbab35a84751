import {
  closeDialog,
  createClosedShadowTree,
  createElement,
  focus,
  focusedElementIn,
  setVisible,
  showModal,
} from './closed-shadow-tree.ts';
import modalCss from './modal.css' with { type: 'text' };

/** Dialog of the app above the page. It keeps the focus until it closes. */
export interface Modal {
  /** Element to add to the page. */
  readonly host: HTMLElement;
  readonly dialog: HTMLElement;
  readonly shown: boolean;
  /**
   * Shows the dialog, or updates it. The Tab key moves between `first` and `last`, and `last` gets
   * the focus. Without them, the dialog itself has it.
   */
  show(first?: HTMLElement, last?: HTMLElement): void;
  close(): void;
}

/** The top dialog, which handles the keys. */
let topDialog: { onKeyDown(event: KeyboardEvent): void } | undefined;
const toggleListeners: (() => void)[] = [];
const reportToggle = () => {
  for (const listener of toggleListeners) listener();
};
/** Returns true while a dialog of the app covers the page. */
export const isModalOpen = (): boolean => topDialog !== undefined;
/** Calls the listener when a dialog of the app was shown or closed. */
export const onModalToggled = (listener: () => void): void => void toggleListeners.push(listener);
// Registered before any listener of the page, so that the page cannot handle a key first.
addEventListener('keydown', (event) => topDialog?.onKeyDown(event), { capture: true });

/** Call only before the page's own scripts run. */
export function createModal(options: {
  readonly id: string;
  readonly css: string;
  readonly content: readonly Node[];
  /** Called when the user closes the dialog with Escape or a click beside it. */
  readonly onDismiss: () => void;
}): Modal {
  const { id, css, content, onDismiss } = options;
  const backdrop = createElement('div', { className: 'backdrop' });
  const box = createElement('div', { className: 'box' }, ...content);
  // Only another modal dialog can appear above a modal dialog of the page.
  const dialog = createElement(
    'dialog',
    { className: 'overlay dialog', tabIndex: -1 },
    backdrop,
    box,
  );
  const tree = createClosedShadowTree(id, `${modalCss}${css}`, dialog);
  // At the top of the window, a press is meant for the dialog and must not move the window.
  tree.host.dataset.ravkNoDrag = '';
  let shown = false;
  let first: HTMLElement = dialog;
  let last: HTMLElement = dialog;
  let behind: typeof topDialog;

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' && event.key !== 'Tab') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.key === 'Escape') {
      onDismiss();
      return;
    }
    const next = event.shiftKey ? last : first;
    const afterNext = event.shiftKey ? first : last;
    focus(focusedElementIn(tree) === next ? afterNext : next);
  }
  backdrop.addEventListener('mousedown', onDismiss);

  return Object.freeze<Modal>({
    host: tree.host,
    dialog,
    get shown() {
      return shown;
    },
    show(from = dialog, to = from) {
      first = from;
      last = to;
      if (!shown) {
        shown = true;
        behind = topDialog;
        topDialog = { onKeyDown };
        setVisible(tree.host, true);
        showModal(dialog);
        focus(last);
        reportToggle();
        return;
      }
      const focused = focusedElementIn(tree);
      if (focused !== first && focused !== last && focused !== dialog) focus(last);
    },
    close() {
      if (!shown) return;
      shown = false;
      topDialog = behind;
      // The browser returns the focus to the element that had it before.
      closeDialog(dialog);
      setVisible(tree.host, false);
      reportToggle();
    },
  });
}
