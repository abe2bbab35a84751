import { create } from './dom.ts';
import { spoken } from './texts.ts';

/** Over the page, until it is closed. */
export function showText(title: string, text: string): void {
  const close = spoken('button', 'close');
  const dialog = create(
    'dialog',
    { ariaLabel: title },
    create(
      'form',
      { method: 'dialog' },
      create('h2', { textContent: title }),
      create('pre', { className: 'transcript', textContent: text, tabIndex: 0 }),
      close,
    ),
  );
  dialog.onclose = () => dialog.remove();
  document.body.append(dialog);
  dialog.showModal();
}
