import type { Bilingual } from '../../../src/common/language.ts';
import { create } from './dom.ts';
import { spoken } from './texts.ts';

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
    const input = create('input', { name, spellcheck: false, autocomplete: 'off', required: true });
    return [name, input] as const;
  });
  const form = create(
    'form',
    { className: 'fields' },
    ...inputs.map(([name, input]) => create('label', {}, spoken('span', fields[name]), input)),
    spoken('button', button),
  );
  form.onsubmit = async (event) => {
    event.preventDefault();
    const typed = Object.fromEntries(inputs.map(([name, { value }]) => [name, value.trim()]));
    if (await submit(typed as Record<Name, string>)) form.reset();
  };
  return form;
}
