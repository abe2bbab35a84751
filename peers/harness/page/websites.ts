import { createElement, queryElement } from './dom.ts';
import { setTranslatedText, type TextKey } from './texts.ts';

type SiteRules = NonNullable<NonNullable<typeof ravkDesktop>['siteRules']>;
type Result = Awaited<ReturnType<SiteRules['list']>>;

const TIERS = ['block', 'read', 'operate'] as const satisfies readonly TextKey[];

/** Shows the settings in which the user decides what the agent may do on which website. */
export function showWebsites(siteRules: SiteRules): void {
  const section = queryElement('#websites', HTMLElement);
  const form = queryElement('form', HTMLFormElement, section);
  const site = queryElement('input', HTMLInputElement, form);
  const list = queryElement('ul', HTMLElement, section);
  const problem = queryElement('[role="alert"]', HTMLElement, section);
  let rows: ReadonlyMap<string, HTMLElement> = new Map();

  /**
   * Returns false if the change was refused. Unchanged rows keep their elements, and so the focus.
   */
  function draw(result: Result): boolean {
    problem.hidden = result.ok;
    if (!result.ok) {
      setTranslatedText(problem, result.code === 'invalid-pattern' ? 'noWebsite' : 'notSaved');
      return false;
    }
    const before = rows;
    rows = new Map(
      result.rules.map(({ pattern }) => [pattern, before.get(pattern) ?? createRow(pattern)]),
    );
    if ([...rows.keys()].join() !== [...before.keys()].join())
      list.replaceChildren(...rows.values());
    for (const { pattern, tier } of result.rules) {
      queryElement(`[value="${tier}"]`, HTMLInputElement, rows.get(pattern)).checked = true;
    }
    return true;
  }

  function createRow(pattern: string): HTMLElement {
    const choices = TIERS.map((tier) => {
      const input = createElement('input', {
        type: 'radio',
        name: `tier of ${pattern}`,
        value: tier,
      });
      input.onchange = async () => draw(await siteRules.put(pattern, tier));
      const text = createElement('span');
      setTranslatedText(text, tier);
      return createElement('label', {}, input, text);
    });
    const remove = createElement('button', { type: 'button', className: 'link quiet' });
    setTranslatedText(remove, 'remove');
    remove.onclick = async () => draw(await siteRules.remove(pattern));
    const legend = createElement('legend', { className: 'one-line', textContent: pattern });
    return createElement('li', {}, createElement('fieldset', {}, legend, ...choices, remove));
  }

  form.onsubmit = async (event) => {
    event.preventDefault();
    if (draw(await siteRules.put(site.value, 'read'))) site.value = '';
  };
  const refresh = async () => void draw(await siteRules.list());
  siteRules.onChange(refresh);
  void refresh();
  section.hidden = false;
}
