import type { WindowButton } from '../outer-channel.ts';
import { controlName, inEachLanguage } from './control-name.ts';
import { createLineIcon } from './line-icon.ts';
import { sendOuterEvent } from './outer-event.ts';

/** Lines of the icons, in a square of 10 pixels. */
const ICONS = {
  minimize: 'M0 5.5h10',
  maximize: 'M.5.5h9v9h-9z',
  restore: 'M2.5 2.5v-2h7v7h-2M.5 2.5h7v7h-7z',
  close: 'M0 0l10 10M10 0L0 10',
};

/**
 * Creates the buttons to minimize, maximize and close the window. On Windows, the browser draws its
 * own ones behind the page.
 */
export function createWindowButtons(): HTMLElement {
  const group = document.createElement('div');
  group.className = 'window-buttons';
  const minimize = createButton('minimize');
  const maximize = createButton('maximize');
  const close = createButton('close');
  group.append(minimize, maximize, close);

  const maximized = matchMedia('(display-state: maximized)');
  const showMaximized = () => show(maximize, maximized.matches ? 'restore' : 'maximize');
  maximized.addEventListener('change', showMaximized);
  inEachLanguage(() => {
    show(minimize, 'minimize');
    showMaximized();
    show(close, 'close');
  });
  return group;
}

function createButton(name: WindowButton): HTMLElement {
  const button = document.createElement('button');
  button.className = `window-button ${name}`;
  button.addEventListener('click', () => sendOuterEvent({ type: 'window-button', name }));
  return button;
}

/** Gives the button the icon and the name of a command. */
function show(button: HTMLElement, command: keyof typeof ICONS): void {
  button.ariaLabel = controlName(command);
  button.title = button.ariaLabel;
  button.replaceChildren(createLineIcon(ICONS[command]));
}
