import { menuLocaleOf } from '../../../common/language.ts';
import type { WindowButton } from '../outer-channel.ts';
import { windowButtonTexts } from '../texts.ts';
import { createLineIcon } from './line-icon.ts';
import { sendOuterEvent } from './outer-event.ts';
import { focusPage } from './views.ts';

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
  const maximized = matchMedia('(display-state: maximized)');
  const maximize = createButton('maximize');
  const showState = () => setIcon(maximize, maximized.matches ? 'restore' : 'maximize');
  maximized.addEventListener('change', showState);
  showState();
  group.append(createButton('minimize'), maximize, createButton('close'));
  return group;
}

function createButton(name: WindowButton): HTMLElement {
  const button = document.createElement('button');
  button.className = `window-button ${name}`;
  setIcon(button, name);
  button.addEventListener('click', () => {
    sendOuterEvent({ type: 'window-button', name });
    // The user continues to type where they were.
    focusPage();
  });
  return button;
}

function setIcon(button: HTMLElement, name: keyof typeof ICONS): void {
  const language = menuLocaleOf(navigator.language) ?? 'en';
  button.ariaLabel = windowButtonTexts[name][language];
  button.title = button.ariaLabel;
  button.replaceChildren(createLineIcon(ICONS[name]));
}
