import { createElement } from './dom.ts';
import { createTextElement } from './texts.ts';

/** Over the page, until it is closed. */
export function showText(title: string, text: string): void {
  const close = createTextElement('button', 'close');
  const dialog = createElement(
    'dialog',
    { ariaLabel: title },
    createElement(
      'form',
      { method: 'dialog' },
      createElement('h2', { textContent: title }),
      createElement('pre', { className: 'transcript', textContent: text, tabIndex: 0 }),
      close,
    ),
  );
  dialog.onclose = () => dialog.remove();
  document.body.append(dialog);
  dialog.showModal();
}
