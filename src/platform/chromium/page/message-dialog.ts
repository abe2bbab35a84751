import type { MessageOptions } from '../../platform.ts';

/** A message above the window's page. Return chooses the default button, Escape cancels. */
export function createMessageDialog(options: MessageOptions) {
  const dialog = document.createElement('dialog');
  const title = text('p', 'title', options.title);
  const message = text('h1', 'message', options.message);
  const detail = text('p', 'detail', options.detail);
  dialog.role = 'alertdialog';
  dialog.ariaLabel = options.message;
  dialog.ariaDescription = options.detail;

  const choices = document.createElement('div');
  choices.className = 'buttons';
  const buttons = options.buttons.map((label, index) => {
    const button = document.createElement('button');
    button.textContent = label;
    button.value = String(index);
    if (index === options.defaultIndex) {
      button.className = 'default';
      button.autofocus = true;
    }
    button.addEventListener('click', () => dialog.close(button.value));
    return button;
  });
  choices.append(...buttons);
  dialog.append(title, message, detail, choices);

  return {
    element: dialog,
    ask(): Promise<number> {
      dialog.returnValue = String(options.cancelIndex);
      dialog.showModal();
      return new Promise((resolve) => {
        dialog.addEventListener('close', () => resolve(Number(dialog.returnValue)));
      });
    },
  };
}

function text(name: 'h1' | 'p', className: string, content: string): HTMLElement {
  const element = document.createElement(name);
  element.className = className;
  element.textContent = content;
  element.hidden = content === '';
  return element;
}
