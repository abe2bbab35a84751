import type { MessageOptions } from '../../platform.ts';

/**
 * Creates a message dialog. `clickedButton` resolves with the index of the clicked button, or with
 * `cancelIndex`.
 */
export function createMessageDialog(options: MessageOptions) {
  const dialog = document.createElement('dialog');
  dialog.returnValue = String(options.cancelIndex);
  const title = text('p', 'title', options.title);
  const message = text('h1', 'message', options.message);
  const detail = text('p', 'detail', options.detail);
  dialog.role = 'alertdialog';
  // A question of the agent's page has no heading, only a text.
  dialog.ariaLabel = options.message || options.detail;
  if (options.message) dialog.ariaDescription = options.detail;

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
  // A click next to the buttons, such as the second of a double click, must not take the focus from
  // them.
  dialog.addEventListener('mousedown', (event) => {
    const isControl = event.target instanceof Element && event.target.matches('button, input');
    if (!isControl) event.preventDefault();
  });

  const clickedButton = new Promise<number>((resolve) => {
    dialog.addEventListener('close', () => resolve(Number(dialog.returnValue)));
  });
  return { element: dialog, clickedButton };
}

function text(name: 'h1' | 'p', className: string, content: string): HTMLElement {
  const element = document.createElement(name);
  element.className = className;
  element.textContent = content;
  element.hidden = content === '';
  return element;
}
