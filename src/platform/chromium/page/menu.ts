import type { MenuRow } from '../../menu/menus.ts';
import type { MenuPosition } from '../outer-channel.ts';
import { controlName, inEachLanguage } from './control-name.ts';
import { createLineIcon } from './line-icon.ts';
import { pageBounds } from './views.ts';

const MENU_ICON = 'M0 .75h14M0 4.5h14M0 8.25h14';
/** Distance between a menu and the window's edge. */
const MARGIN = 6;

/** Creates the button that opens the application menu. */
export function createMenuButton(open: () => void): HTMLElement {
  const button = document.createElement('button');
  button.className = 'menu-button';
  button.ariaHasPopup = 'menu';
  inEachLanguage(() => {
    button.ariaLabel = controlName('menu');
  });
  button.append(createLineIcon(MENU_ICON));
  button.addEventListener('click', open);
  return button;
}

/**
 * Shows a menu until the user chooses a row or closes it. Returns the index of the row, or null.
 */
export async function showMenu(
  container: HTMLElement,
  rows: readonly MenuRow[],
  position: MenuPosition,
): Promise<number | null> {
  document.querySelector<HTMLDialogElement>('dialog.menu')?.close();
  const menu = document.createElement('dialog');
  menu.className = position === 'button' ? 'application menu' : 'menu';
  menu.role = 'menu';
  if (position === 'button') menu.ariaLabel = controlName('menu');
  menu.setAttribute('closedby', 'any');
  menu.tabIndex = -1;
  let parent: HTMLElement = menu;
  for (const [index, row] of rows.entries()) {
    if (row.type === 'title') {
      parent = createGroup(row.text);
      menu.append(parent);
    } else parent.append(createRow(row, () => menu.close(String(index))));
  }
  menu.addEventListener('keydown', (event) => moveFocus(menu, event));
  container.append(menu);
  menu.showModal();
  // Without a focused row, pressing Enter once too often chooses nothing.
  menu.focus();
  setPosition(menu, position);

  await new Promise((resolve) => menu.addEventListener('close', resolve));
  menu.remove();
  return menu.returnValue === '' ? null : Number(menu.returnValue);
}

/** Returns a group with a visible title. Screen readers accept no headings in a menu. */
function createGroup(title: string): HTMLElement {
  const group = document.createElement('div');
  group.role = 'group';
  group.ariaLabel = title;
  const visibleTitle = textElement('h2', title);
  visibleTitle.ariaHidden = 'true';
  group.append(visibleTitle);
  return group;
}

function createRow(row: Exclude<MenuRow, { type: 'title' }>, choose: () => void): HTMLElement {
  if (row.type === 'separator') return document.createElement('hr');
  const item = document.createElement('button');
  item.role = 'menuitem';
  item.disabled = !row.enabled;
  item.ariaLabel = row.text;
  item.ariaKeyShortcuts = row.key;
  item.append(textElement('span', row.text), textElement('kbd', row.key));
  item.addEventListener('click', choose);
  // The mouse moves the focus, too, so that only one row is highlighted.
  item.addEventListener('pointermove', () => item.focus());
  return item;
}

function textElement(name: 'h2' | 'span' | 'kbd', text: string): HTMLElement {
  const element = document.createElement(name);
  element.textContent = text;
  return element;
}

/** Moves the menu below its button or to the pointer, and keeps it within the window. */
function setPosition(menu: HTMLElement, position: MenuPosition): void {
  const { width, height } = menu.getBoundingClientRect();
  const button = document.querySelector('.menu-button')?.getBoundingClientRect();
  const page = pageBounds();
  const left =
    position === 'button' ? (button?.left ?? 0) : page.left + position.x / devicePixelRatio;
  const top =
    position === 'button' ? (button?.bottom ?? 0) : page.top + position.y / devicePixelRatio;
  const clamp = (offset: number, size: number, available: number) =>
    `${Math.max(MARGIN, Math.min(offset, available - size - MARGIN)) / menu.currentCSSZoom}px`;
  menu.style.left = clamp(left, width, innerWidth);
  menu.style.top = clamp(top, height, innerHeight);
}

function moveFocus(menu: HTMLElement, event: KeyboardEvent): void {
  const items = [...menu.querySelectorAll<HTMLElement>('button:enabled')];
  const now = items.findIndex((item) => item.matches(':focus'));
  const next = { ArrowDown: now + 1, ArrowUp: now < 0 ? -1 : now - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  items.at(next % items.length)?.focus();
}
