import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { createTextElement } from './texts.ts';

/** A part of a section: a heading with buttons beside it, and the content below. */
export function createGroup(
  title: Bilingual,
  buttons: readonly HTMLElement[],
  ...content: readonly HTMLElement[]
): HTMLElement {
  const header = createElement(
    'div',
    { className: 'group-header' },
    createTextElement('h2', title),
  );
  if (buttons.length > 0) {
    header.append(createElement('div', { className: 'actions' }, ...buttons));
  }
  return createElement('div', { className: 'group' }, header, ...content);
}
