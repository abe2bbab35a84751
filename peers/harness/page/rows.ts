import type { Bilingual } from '../../../src/common/language.ts';
import { createElement, ignoreWhileBusy } from './dom.ts';
import { createTextElement } from './texts.ts';

/** One thing of a section's list. */
export interface Row {
  readonly id: string;
  readonly title: string;
  /** At a click on the title. */
  readonly open?: () => void;
  /** How it is with it now. */
  readonly state?: Bilingual | undefined;
  readonly about?: string | undefined;
  /** What a person can do with it. */
  readonly acts: readonly { readonly text: Bilingual; readonly act: () => unknown }[];
}

export interface List<Item> {
  readonly element: HTMLElement;
  /** At every change, the whole list. */
  show(items: readonly Item[]): void;
}

export const createRows = (): List<Row> => createList('rows', drawRow);

/** An item that says the same as before stays where it is, under the mouse and with the keyboard. */
export function createList<Item extends { readonly id: string }>(
  className: string,
  draw: (item: Item) => HTMLElement,
): List<Item> {
  const element = createElement('ul', { className });
  let shown: ReadonlyMap<string, { readonly words: string; readonly item: HTMLElement }> =
    new Map();

  return {
    element,
    show(all) {
      const before = shown;
      const withKeyboard = [...before].find(([, { item }]) =>
        item.contains(document.activeElement),
      );
      shown = new Map(
        all.map((each) => {
          const words = JSON.stringify(each);
          const known = before.get(each.id);
          return [each.id, known?.words === words ? known : { words, item: draw(each) }];
        }),
      );
      const items = [...shown.values()].map(({ item }) => item);
      for (const { item } of before.values()) if (!items.includes(item)) item.remove();
      for (const [index, item] of items.entries()) {
        const there = element.children[index] ?? null;
        if (there !== item) element.insertBefore(item, there);
      }
      if (withKeyboard && !element.contains(document.activeElement)) {
        shown.get(withKeyboard[0])?.item.querySelector('button')?.focus();
      }
    },
  };
}

function drawRow({ title, open, state, about, acts }: Row): HTMLElement {
  const name = open
    ? createElement('button', {
        type: 'button',
        className: 'link',
        textContent: title,
        onclick: open,
      })
    : title;
  const words = createElement('div', {}, createElement('p', {}, name));
  if (about) words.append(createElement('p', { className: 'quiet', textContent: about }));
  if (state) words.append(createTextElement('p', state, { className: 'state' }));
  const buttons = acts.map(({ text, act }) => {
    const button = createTextElement('button', text, { type: 'button', className: 'plain' });
    button.onclick = ignoreWhileBusy(act);
    return button;
  });
  return createElement('li', {}, words, ...buttons);
}
