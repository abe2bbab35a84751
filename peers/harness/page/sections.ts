import type { Bilingual } from '../../../src/common/language.ts';
import { assistants } from './assistants.ts';
import { channels } from './channels.ts';
import { connectors } from './connectors.ts';
import { createElement, queryElement } from './dom.ts';
import { files } from './files.ts';
import { skills } from './skills.ts';
import { createTextElement } from './texts.ts';

/** A page of its own beside the conversations, for what one subsystem of the app offers. */
export interface Section {
  /** Its address is "#/{name}". */
  readonly name: string;
  readonly title: Bilingual;
  /** The lines of a drawing, 20 by 20. */
  readonly icon: string;
  /** What it holds; nothing when the app does not offer it. */
  open(): readonly Node[] | undefined;
}

/** In the order of the sidebar. */
const SECTIONS: readonly Section[] = [channels, assistants, skills, files, connectors];

export function showSections(): void {
  for (const { name, title, icon, open } of SECTIONS) {
    const content = open();
    if (!content) continue;
    const link = createElement(
      'a',
      { className: 'entry', href: `#/${name}` },
      draw(icon),
      createTextElement('span', title),
    );
    queryElement('#sections', HTMLElement).append(link);
    queryElement('main', HTMLElement).append(
      createElement(
        'section',
        { id: name, hidden: true },
        createElement('header', {}, createTextElement('h1', title)),
        createElement(
          'div',
          { className: 'scroll' },
          createElement('div', { className: 'column' }, ...content),
        ),
      ),
    );
  }
}

function draw(icon: string): Element {
  const names = 'http://www.w3.org/2000/svg';
  const drawing = document.createElementNS(names, 'svg');
  const lines = document.createElementNS(names, 'path');
  drawing.ariaHidden = 'true';
  drawing.setAttribute('viewBox', '0 0 20 20');
  lines.setAttribute('d', icon);
  drawing.append(lines);
  return drawing;
}
