import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { createTextElement } from './texts.ts';

const REFRESH: Bilingual = { zh: '刷新', en: 'Refresh' };

/** Creates the text at the top of a section, with a link that refreshes the section. */
export function createIntroduction(about: Bilingual, refresh: () => unknown): HTMLElement {
  const link = createTextElement('button', REFRESH, { type: 'button', className: 'link' });
  link.onclick = refresh;
  return createElement('p', { className: 'quiet' }, createTextElement('span', about), ' ', link);
}
