import { agent } from './agent.ts';
import { showChrome, showChromeConfirmations } from './chrome.ts';
import { queryElement } from './dom.ts';
import { showFeishuBot } from './feishu-bot.ts';
import { language, setLanguage } from './texts.ts';
import { showWebsites } from './websites.ts';

const root = document.documentElement;
const systemIsDark = matchMedia('(prefers-color-scheme: dark)');

/**
 * Shows the settings. Language and theme apply to the whole app at once, and are kept in the home.
 */
export function showSettings(version: string): void {
  const form = queryElement('#preferences', HTMLFormElement);
  const notSaved = queryElement('#not-saved', HTMLElement);
  queryElement('#version', HTMLElement).textContent = version;
  choose(form, 'locale', language());
  choose(form, 'ui-theme', root.dataset.theme ?? 'system');

  const { siteRules, browserChoice, chromeBridge, chromeConfirm } = globalThis.ravkDesktop ?? {};
  if (siteRules) showWebsites(siteRules);
  if (chromeBridge && browserChoice) showChrome(chromeBridge, browserChoice);
  if (chromeConfirm) showChromeConfirmations(chromeConfirm);
  void showFeishuBot();

  form.onchange = async ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return;
    const { name, value } = target;
    if (name === 'ui-theme') applyTheme(value);
    else applyLanguage(value);
    notSaved.hidden = true;
    await agent.savePreference(name, value).catch(() => {
      notSaved.hidden = false;
    });
  };
}

function choose(form: HTMLFormElement, name: string, value: string): void {
  queryElement(`[name="${name}"][value="${value}"]`, HTMLInputElement, form).checked = true;
}

function applyLanguage(value: string): void {
  setLanguage(value === 'en' ? 'en' : 'zh');
  globalThis.__RAVK_LOCALE__?.onChange(value);
}

/**
 * The app reads from the body's attribute whether the page looks dark, once the root element has
 * its theme source.
 */
export function applyTheme(theme = root.dataset.theme): void {
  root.dataset.theme = theme ?? 'system';
  root.dataset.kvThemeSource = root.dataset.theme;
  const dark = theme === 'dark' || (theme !== 'light' && systemIsDark.matches);
  document.body.toggleAttribute('data-kv-dark-theme', dark);
}
systemIsDark.addEventListener('change', () => applyTheme());
