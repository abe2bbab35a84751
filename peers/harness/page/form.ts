import type { Bilingual } from '../../../src/common/language.ts';
import { createElement } from './dom.ts';
import { createTextElement } from './texts.ts';

/**
 * A line of required text fields with a button. The fields are cleared when `submit` returns true.
 */
export function createForm<Name extends string>(
  fields: Readonly<Record<Name, Bilingual>>,
  button: Bilingual,
  submit: (values: Readonly<Record<Name, string>>) => Promise<boolean>,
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
    // A second click must not submit the form again.
    if (busy) return;
    busy = true;
    const values = Object.fromEntries(inputs.map(([name, { value }]) => [name, value.trim()]));
    const done = await submit(values as Record<Name, string>).finally(() => {
      busy = false;
    });
    if (done) form.reset();
  };
  return form;
}
