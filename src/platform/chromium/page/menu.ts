import type { MenuRow } from '../../menu/menus.ts';
import type { MenuPosition } from '../outer-channel.ts';
import { pageBounds } from './views.ts';

/** Between a menu and the window's edge. */
const MARGIN = 6;

/** The button that opens the application's menu. */
export function createMenuButton(open: () => void): HTMLElement {
  const button = document.createElement('button');
  button.className = 'menu-button';
  button.ariaHasPopup = 'menu';
  button.ariaLabel = document.title;
  button.addEventListener('click', open);
  return button;
}

/** Shows a menu over the window until a row is chosen, or the person turns to something else in it. */
export async function showMenu(
  rows: readonly MenuRow[],
  place: MenuPosition,
): Promise<number | null> {
  document.querySelector<HTMLDialogElement>('dialog.menu')?.close();
  const menu = document.createElement('dialog');
  menu.className = place === 'button' ? 'application menu' : 'menu';
  menu.role = 'menu';
  menu.setAttribute('closedby', 'any');
  menu.tabIndex = -1;
  let parent: HTMLElement = menu;
  for (const [index, row] of rows.entries()) {
    if (row.type === 'title') {
      parent = createGroup(row.text);
      menu.append(parent);
    } else parent.append(createRow(row, () => menu.close(String(index))));
  }
  menu.addEventListener('keydown', (event) => moveByKey(menu, event));
  document.body.append(menu);
  menu.showModal();
  // Nothing is marked before the person turns to it, or a key too many would choose it.
  menu.focus();
  position(menu, place);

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
  // One thing is marked, whether the mouse leads or the keys.
  item.addEventListener('pointermove', () => item.focus());
  return item;
}

function textElement(name: 'h2' | 'span' | 'kbd', text: string): HTMLElement {
  const element = document.createElement(name);
  element.textContent = text;
  return element;
}

/** Every menu stays within the window, and one at the pointer begins there. */
function position(menu: HTMLElement, place: MenuPosition): void {
  const { width, height } = menu.getBoundingClientRect();
  const button = document.querySelector('.menu-button')?.getBoundingClientRect();
  const page = pageBounds();
  const left = place === 'button' ? (button?.left ?? 0) : page.left + place.x / devicePixelRatio;
  const top = place === 'button' ? (button?.bottom ?? 0) : page.top + place.y / devicePixelRatio;
  const within = (wanted: number, size: number, whole: number) =>
    `${Math.max(MARGIN, Math.min(wanted, whole - size - MARGIN)) / menu.currentCSSZoom}px`;
  menu.style.left = within(left, width, innerWidth);
  menu.style.top = within(top, height, innerHeight);
}

function moveByKey(menu: HTMLElement, event: KeyboardEvent): void {
  const items = [...menu.querySelectorAll<HTMLElement>('button:enabled')];
  const now = items.findIndex((item) => item.matches(':focus'));
  const next = { ArrowDown: now + 1, ArrowUp: now < 0 ? -1 : now - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  items.at(next % items.length)?.focus();
}
