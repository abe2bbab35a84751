import { createElement } from './dom.ts';
import { createTextElement } from './texts.ts';

/** Shows the text in a dialog over the page. */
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
      createElement('p', { className: 'actions' }, close),
    ),
  );
  dialog.onclose = () => dialog.remove();
  document.body.append(dialog);
  dialog.showModal();
}
