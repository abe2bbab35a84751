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

/** A window of the app's own over the page, which has the keyboard until it closes. */
export interface Modal {
  /** For the page. */
  readonly host: HTMLElement;
  readonly dialog: HTMLElement;
  readonly shown: boolean;
  /**
   * Also for one that is shown already and has changed. Tab goes round between the two elements, and
   * the last is the one to begin with; without any, both are the dialog itself.
   */
  show(first?: HTMLElement, last?: HTMLElement): void;
  close(): void;
}

/** The one that hears the keys. */
let front: { hear(event: KeyboardEvent): void } | undefined;
// The first listener that the window gets: no key reaches the page before it.
addEventListener('keydown', (event) => front?.hear(event), { capture: true });

/** Only while the page begins. */
export function createModal(options: {
  readonly id: string;
  readonly css: string;
  readonly content: readonly Node[];
  /** The person wants it gone. */
  readonly onDismiss: () => void;
}): Modal {
  const { id, css, content, onDismiss } = options;
  const backdrop = createElement('div', { className: 'backdrop' });
  const box = createElement('div', { className: 'box' }, ...content);
  // Over a modal dialog of the page there is only room for another one.
  const dialog = createElement(
    'dialog',
    { className: 'overlay dialog', tabIndex: -1 },
    backdrop,
    box,
  );
  const tree = createClosedShadowTree(id, `${modalCss}${css}`, dialog);
  // Also on its top the window is not moved, but the modal pressed.
  tree.host.dataset.ravkNoDrag = '';
  let shown = false;
  let first: HTMLElement = dialog;
  let last: HTMLElement = dialog;
  let behind: typeof front;

  function hear(event: KeyboardEvent): void {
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
        behind = front;
        front = { hear };
        setVisible(tree.host, true);
        showModal(dialog);
        focus(last);
        return;
      }
      const focused = focusedElementIn(tree);
      if (focused !== first && focused !== last && focused !== dialog) focus(last);
    },
    close() {
      if (!shown) return;
      shown = false;
      front = behind;
      // This also gives the focus back to whatever had it.
      closeDialog(dialog);
      setVisible(tree.host, false);
    },
  });
}
