import type { Bilingual } from '../../../src/common/language.ts';
import { assistants } from './assistants.ts';
import { channels } from './channels.ts';
import { connectors } from './connectors.ts';
import { createElement, queryElement } from './dom.ts';
import { files } from './files.ts';
import { skills } from './skills.ts';
import { createTextElement } from './texts.ts';

/** A page of the workspace for one subsystem of the app. */
export interface Section {
  /** Part of the address "#/{name}". */
  readonly name: string;
  readonly title: Bilingual;
  /** The path of an SVG drawing, 20 by 20. */
  readonly icon: string;
  /** Returns the content, or undefined if the app does not offer the subsystem. */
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
      drawIcon(icon),
      createTextElement('span', title),
    );
    queryElement('#sections', HTMLElement).append(link);
    queryElement('main', HTMLElement).append(
      createElement(
        'section',
        { id: name, hidden: true },
        createElement(
          'div',
          { className: 'scroll' },
          createElement('div', { className: 'column' }, createTextElement('h1', title), ...content),
        ),
      ),
    );
  }
}

function drawIcon(path: string): Element {
  const namespace = 'http://www.w3.org/2000/svg';
  const icon = document.createElementNS(namespace, 'svg');
  const lines = document.createElementNS(namespace, 'path');
  icon.ariaHidden = 'true';
  icon.setAttribute('viewBox', '0 0 20 20');
  lines.setAttribute('d', path);
  icon.append(lines);
  return icon;
}
