import type { Bilingual } from '../../../src/common/language.ts';
import { createElement, ignoreWhileBusy } from './dom.ts';
import { createTextElement } from './texts.ts';

export interface Row {
  readonly id: string;
  readonly title: string;
  /** Called when the user clicks the title. */
  readonly open?: () => void;
  /** A few words, such as "Connected". */
  readonly state?: Bilingual | undefined;
  /** What the user can do next. */
  readonly hint?: Bilingual | undefined;
  readonly about?: string | undefined;
  readonly details?: HTMLElement | undefined;
  readonly actions: readonly { readonly text: Bilingual; readonly act: () => unknown }[];
}

export interface List<Item> {
  readonly element: HTMLElement;
  /** Replaces the items. */
  show(items: readonly Item[]): void;
  /** Removes the items until the next ones are known. */
  wait(): void;
  /** Call when the items cannot be read. Those that are shown stay. */
  fail(): void;
}

/** Creates a list that is hidden while it is empty. */
export const createRows = (): List<Row> => createList('rows card', drawRow);

/** Creates a list that waits for its first rows, and shows the text if there are none. */
export function createMainRows(empty: Bilingual): List<Row> {
  const list = createList('rows card', drawRow, empty);
  list.wait();
  return list;
}

/** An unchanged item keeps its element, so that it also keeps the focus and the mouse. */
export function createList<Item extends { readonly id: string }>(
  className: string,
  draw: (item: Item) => HTMLElement,
  empty?: Bilingual,
): List<Item> {
  const element = createElement('ul', { className });
  let placeholder: HTMLElement | undefined;
  let shown: ReadonlyMap<string, { readonly content: string; readonly element: HTMLElement }> =
    new Map();

  function show(items: readonly Item[]): void {
    const before = shown;
    const { activeElement } = document;
    const focused = [...before].find(([, row]) => row.element.contains(activeElement));
    shown = new Map(
      items.map((item) => {
        const content = JSON.stringify(item, (_, value) =>
          value instanceof Element ? value.textContent : value,
        );
        const known = before.get(item.id);
        const row = known?.content === content ? known : { content, element: draw(item) };
        return [item.id, row];
      }),
    );
    const elements = [...shown.values()].map((row) => row.element);
    for (const row of before.values()) if (!elements.includes(row.element)) row.element.remove();
    placeholder?.remove();
    for (const [index, row] of elements.entries()) {
      const current = element.children[index] ?? null;
      if (current !== row) element.insertBefore(row, current);
    }
    if (empty && elements.length === 0) {
      placeholder = createTextElement('li', empty, { className: 'empty' });
      element.append(placeholder);
    }
    element.ariaBusy = null;
    if (focused && !element.contains(document.activeElement)) {
      const row = shown.get(focused[0])?.element;
      const buttons = [...(row?.querySelectorAll('button') ?? [])];
      const same = buttons.find(({ textContent }) => textContent === activeElement?.textContent);
      // On another button, a second Enter would do something that the user did not choose.
      (same ?? row)?.focus();
    }
  }

  return {
    element,
    show,
    wait() {
      show([]);
      placeholder?.remove();
      element.ariaBusy = 'true';
    },
    fail() {
      element.ariaBusy = null;
    },
  };
}

function drawRow({ title, open, state, about, hint, details, actions }: Row): HTMLElement {
  const name = open
    ? createElement('button', {
        type: 'button',
        className: 'link',
        textContent: title,
        onclick: ignoreWhileBusy(open),
      })
    : title;
  const text = createElement('div', { className: 'text' }, createElement('p', {}, name));
  if (about) text.append(createElement('p', { className: 'quiet', textContent: about }));
  if (state) text.append(createTextElement('p', state, { className: 'state' }));
  if (hint) text.append(createTextElement('p', hint, { className: 'quiet' }));
  if (details) text.append(details);
  const buttons = actions.map((action) => {
    const button = createTextElement('button', action.text, { type: 'button', className: 'plain' });
    button.onclick = ignoreWhileBusy(action.act);
    return button;
  });
  // Takes the focus when the button that had it is gone.
  const row = createElement('li', { tabIndex: -1 }, text);
  if (buttons.length > 0) row.append(createElement('div', { className: 'actions' }, ...buttons));
  return row;
}
