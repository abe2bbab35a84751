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

const maximized = matchMedia('(display-state: maximized)');
const buttons = {
  minimize: createButton('minimize'),
  maximize: createButton('maximize'),
  close: createButton('close'),
};

/**
 * The buttons to minimize, maximize and close the window. On Windows, the browser draws its own ones
 * behind the page.
 */
export const windowButtons = document.createElement('div');
windowButtons.className = 'window-buttons';
windowButtons.append(buttons.minimize, buttons.maximize, buttons.close);
maximized.addEventListener('change', labelWindowButtons);
labelWindowButtons();

/** Call when the page's language has changed. */
export function labelWindowButtons(): void {
  label(buttons.minimize, 'minimize');
  label(buttons.maximize, maximized.matches ? 'restore' : 'maximize');
  label(buttons.close, 'close');
}

function label(button: HTMLElement, name: keyof typeof ICONS): void {
  const language = menuLocaleOf(document.documentElement.lang || navigator.language) ?? 'en';
  button.ariaLabel = windowButtonTexts[name][language];
  button.title = button.ariaLabel;
  button.replaceChildren(createLineIcon(ICONS[name]));
}

function createButton(name: WindowButton): HTMLElement {
  const button = document.createElement('button');
  button.className = `window-button ${name}`;
  button.addEventListener('click', () => {
    sendOuterEvent({ type: 'window-button', name });
    // The user continues to type where they were.
    focusPage();
  });
  return button;
}
