import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { createTextElement } from './texts.ts';

/**
 * A line of text fields, by name, with a button at its end. `submit` gets what was typed, and answers
 * whether that is done with.
 */
export function createForm<Name extends string>(
  fields: Readonly<Record<Name, Bilingual>>,
  button: Bilingual,
  submit: (typed: Readonly<Record<Name, string>>) => Promise<boolean>,
): HTMLFormElement {
  const names = Object.keys(fields) as Name[];
  const inputs = names.map((name) => {
    const input = createElement('input', {
      name,
      spellcheck: false,
      autocomplete: 'off',
      required: true,
    });
    return [name, input] as const;
  });
  const form = createElement(
    'form',
    { className: 'fields' },
    ...inputs.map(([name, input]) =>
      createElement('label', {}, createTextElement('span', fields[name]), input),
    ),
    createTextElement('button', button),
  );
  let busy = false;
  form.onsubmit = async (event) => {
    event.preventDefault();
    // A second click would do it all again.
    if (busy) return;
    busy = true;
    const typed = Object.fromEntries(inputs.map(([name, { value }]) => [name, value.trim()]));
    const done = await submit(typed as Record<Name, string>).finally(() => {
      busy = false;
    });
    if (done) form.reset();
  };
  return form;
}
