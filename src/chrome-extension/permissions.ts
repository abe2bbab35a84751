import { fillIn, menuLocaleOf, textsIn } from '../common/language.ts';
import { parseHighRiskKeywords } from '../page-automation/settings/high-risk-settings.ts';
import { normalizeSitePattern } from '../page-automation/settings/site-pattern.ts';
import { SITE_TIERS, type SiteRule, type SiteTier } from '../page-automation/settings/site-rule.ts';
import { createElement } from '../page-bridge/closed-shadow-tree.ts';
import { onConnectionStatusChange, readConnectionStatus } from './connection-status.ts';
import {
  changeSiteSettings,
  onSiteSettings,
  readSiteSettings,
  type SiteSettings,
} from './site-settings.ts';
import { CONNECTION_STATUS_TEXTS, SETTINGS_TEXTS, TIER_TEXTS } from './texts.ts';

// The settings page of the extension. Changes apply immediately.

const language = menuLocaleOf(navigator.language) ?? 'zh';
const texts = textsIn(SETTINGS_TEXTS, language);
const tierTexts = textsIn(TIER_TEXTS, language);
const rules = element('rules');
const words = element('words');
const connection = element('connection');

document.documentElement.lang = language;
document.title = texts.heading;
for (const place of document.querySelectorAll<HTMLElement>('[data-text]')) {
  place.textContent = textOf(place.dataset.text);
}
for (const place of document.querySelectorAll<HTMLElement>('[data-label]')) {
  place.ariaLabel = textOf(place.dataset.label);
  if (place instanceof HTMLInputElement) place.placeholder = place.ariaLabel;
}

onConnectionStatusChange(showConnection);
void readConnectionStatus().then(showConnection);
onSiteSettings(show);
void readSiteSettings().then(show);

form('add-site', 'site-problem', (values) => {
  const pattern = normalizeSitePattern(values.get('site'));
  const tier = SITE_TIERS.find((each) => each === values.get('tier'));
  if (pattern === undefined || !tier) return texts.noSite;
  return change((settings) => withRule(settings, pattern, tier));
})
  .querySelector('select')
  ?.append(...tierOptions('block'));

form('add-keyword', 'keyword-problem', async (values) => {
  const { keywords } = await readSiteSettings();
  const wanted = parseHighRiskKeywords([...keywords, values.get('keyword')]);
  return wanted ? change((settings) => ({ ...settings, keywords: wanted })) : texts.noKeyword;
});

function show(settings: SiteSettings): void {
  const label = document.activeElement?.ariaLabel;
  const sorted = settings.rules.toSorted((a, b) => a.pattern.localeCompare(b.pattern));
  rules.replaceChildren(...sorted.map(ruleRow));
  words.replaceChildren(
    ...settings.keywords.map((word) =>
      createElement(
        'li',
        {},
        createElement('span', { textContent: word }),
        removal(word, (held) => ({
          ...held,
          keywords: held.keywords.filter((each) => each !== word),
        })),
      ),
    ),
  );
  // Rebuilding the lists must not lose the focus.
  const controls = [...document.querySelectorAll<HTMLElement>('li [aria-label]')];
  controls.find(({ ariaLabel }) => ariaLabel === label)?.focus();
}

function ruleRow({ pattern, tier }: SiteRule): HTMLElement {
  const choice = createElement('select', { ariaLabel: pattern }, ...tierOptions(tier));
  choice.addEventListener('change', () => {
    const chosen = SITE_TIERS.find((each) => each === choice.value) ?? tier;
    void changeListed((settings) => withRule(settings, pattern, chosen));
  });
  const name = createElement('span', { textContent: pattern });
  const remove = removal(pattern, (settings) => without(settings, pattern));
  return createElement('li', {}, name, choice, remove);
}

function tierOptions(chosen: SiteTier): readonly HTMLOptionElement[] {
  return SITE_TIERS.map((tier) =>
    createElement('option', {
      value: tier,
      textContent: tierTexts[tier],
      selected: tier === chosen,
    }),
  );
}

function removal(name: string, update: (settings: SiteSettings) => SiteSettings): HTMLElement {
  const title = fillIn(texts.remove, { name });
  const button = createElement('button', {
    type: 'button',
    textContent: '×',
    title,
    ariaLabel: title,
  });
  button.addEventListener('click', ({ detail: clicks }) => {
    // Ignore the second click of a double click, because the next entry is below the mouse by then.
    if (clicks <= 1) void changeListed(update);
  });
  return button;
}

function withRule(settings: SiteSettings, pattern: string, tier: SiteTier): SiteSettings {
  const at = Date.now();
  const rule: SiteRule = { pattern, tier, source: { kind: 'manual', at }, updatedAt: at };
  return { ...settings, rules: [...without(settings, pattern).rules, rule] };
}

function without(settings: SiteSettings, pattern: string): SiteSettings {
  return { ...settings, rules: settings.rules.filter((rule) => rule.pattern !== pattern) };
}

/** Returns an error message if the change could not be saved. */
async function change(
  update: (settings: SiteSettings) => SiteSettings,
): Promise<string | undefined> {
  try {
    await changeSiteSettings(update);
    return undefined;
  } catch {
    return texts.notSaved;
  }
}

/** Changes an entry of the lists. If that fails, the lists show the stored settings again. */
async function changeListed(update: (settings: SiteSettings) => SiteSettings): Promise<void> {
  const problem = await change(update);
  showProblem('site-problem', problem);
  if (problem !== undefined) show(await readSiteSettings());
}

/** Handles the form's submission. `take` returns an error message for invalid input. */
function form(
  id: string,
  problemId: string,
  take: (values: FormData) => string | undefined | Promise<string | undefined>,
): HTMLFormElement {
  const entered = element(id) as HTMLFormElement;
  entered.addEventListener('submit', async (event) => {
    event.preventDefault();
    const problem = await take(new FormData(entered));
    showProblem(problemId, problem);
    if (problem === undefined) entered.reset();
  });
  return entered;
}

function showProblem(id: string, text: string | undefined): void {
  const place = element(id);
  place.textContent = text ?? '';
  place.hidden = text === undefined;
}

function showConnection(status: keyof typeof CONNECTION_STATUS_TEXTS): void {
  connection.textContent = CONNECTION_STATUS_TEXTS[status][language];
}

function textOf(key = ''): string {
  return Object.entries(texts).find(([name]) => name === key)?.[1] ?? '';
}

function element(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no "${id}".`);
  return found;
}
