import { productNameFromArgv } from '../../common/brand.ts';
import palette from '../../common/palette.css' with { type: 'text' };
import type { PageBridgeHost } from '../../platform/platform.ts';
import {
  closeWindowsMenu,
  desktopMenuRequests,
  windowsMenuRequests,
  windowsMenuThemeChanged,
} from '../../shell/page-api.ts';
import { createElement, createIcon } from '../closed-shadow-tree.ts';
import { createPageChannel } from '../page-channel.ts';
import { menuEntries } from './entries.ts';
import css from './menu.css' with { type: 'text' };
import { createMenuItemButton, renderMenu } from './panel.ts';

/**
 * Provided by the platform, which runs this script as a function. The script builds the whole page.
 */
declare const host: PageBridgeHost;

const MENU_BUTTON_ID = 'application-menu-button';
const texts = {
  zh: { menu: '应用菜单', open: '打开应用菜单' },
  en: { menu: 'Application menu', open: 'Open application menu' },
};

addEventListener('DOMContentLoaded', mountWindowsMenu, { once: true });

function mountWindowsMenu(): void {
  const channel = createPageChannel(host);
  const query = new URLSearchParams(location.search);
  const locale = query.get('locale') === 'zh' ? 'zh' : 'en';
  const labels = texts[locale];
  document.documentElement.lang = locale;
  document.adoptedStyleSheets = [palette, css].map((text) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
  });
  applyTheme(query.get('theme') === 'dark');

  const button = createMenuItemButton({
    id: MENU_BUTTON_ID,
    title: labels.menu,
    ariaLabel: labels.open,
    ariaHasPopup: 'menu',
    ariaExpanded: 'false',
  });
  button.append(createIcon());
  const menu = createElement('div', { role: 'menu', ariaLabel: labels.menu, hidden: true });
  const panel = renderMenu(menu, menuEntries(locale, productNameFromArgv(host.arguments)), {
    channel,
    close: () => close(),
  });

  async function refresh(): Promise<void> {
    try {
      panel.disable(await channel.request(desktopMenuRequests.readUnavailable));
      panel.showZoom(await channel.request(desktopMenuRequests.readZoom));
    } catch (error) {
      console.error('[desktop-menu] unable to read what the menu shows', error);
    }
  }

  /** Shows or hides the menu. The app then resizes the view. */
  function setOpen(open: boolean): void {
    button.ariaExpanded = String(open);
    menu.hidden = !open;
    channel.request(windowsMenuRequests.setOpen, open).catch(() => {});
  }

  function open(): void {
    setOpen(true);
    void refresh();
    requestAnimationFrame(() => {
      menu.scrollTop = 0;
      buttons()[0]?.focus({ preventScroll: true });
    });
  }

  function close({ focusButton = false } = {}): void {
    if (menu.hidden) return;
    setOpen(false);
    if (focusButton) button.focus();
  }

  const buttons = () => [
    ...menu.querySelectorAll<HTMLButtonElement>('button:not([aria-disabled="true"])'),
  ];

  function moveFocus(step: 1 | -1): void {
    const all = buttons();
    const at = all.findIndex((one) => one.matches(':focus'));
    all.at(at < 0 ? 0 : (at + step) % all.length)?.focus();
  }

  button.addEventListener('click', () => {
    if (menu.hidden) open();
    else close({ focusButton: true });
  });
  menu.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') close({ focusButton: true });
    else if (event.key === 'ArrowDown') moveFocus(1);
    else if (event.key === 'ArrowUp') moveFocus(-1);
    else if (event.key === 'Home') buttons()[0]?.focus();
    else if (event.key === 'End') buttons().at(-1)?.focus();
    else return;
    event.preventDefault();
  });
  // A click beside the menu is meant for the page below.
  document.documentElement.addEventListener('click', ({ target }) => {
    if (target === document.documentElement || target === document.body) close();
  });
  addEventListener('blur', () => close());
  channel.subscribe(closeWindowsMenu, () => close());
  channel.subscribe(windowsMenuThemeChanged, (dark: unknown) => {
    if (typeof dark === 'boolean') applyTheme(dark);
  });

  document.body.append(button, menu);
  void refresh();
}

function applyTheme(isDark: boolean): void {
  document.documentElement.dataset.theme = isDark ? 'dark' : 'light';
}
