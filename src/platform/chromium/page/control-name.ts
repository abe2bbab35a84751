import { menuLocaleOf } from '../../../common/language.ts';
import { controlTexts } from '../texts.ts';

/** Returns the name of a control in the language of the page, which can change. */
export function controlName(name: keyof typeof controlTexts): string {
  return controlTexts[name][menuLocaleOf(document.documentElement.lang) ?? 'en'];
}

/** Calls the function now and when the page's language has changed. */
export function inEachLanguage(label: () => void): void {
  label();
  addEventListener('languagechange', label);
}
