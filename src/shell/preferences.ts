import type { Language } from '../common/language.ts';
import {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
  type ThemePreference,
} from '../harness/index.ts';
import type { CoreServices } from './core-services.ts';
import { ravkHomePath } from './paths.ts';

type OnPlatform = Pick<CoreServices, 'platform'>;

/**
 * Returns the user's language. It is read at each call, because users change it in the agent's
 * page.
 */
export function harnessLocale(core: OnPlatform): Language {
  return resolveHarnessLocale(readHarnessPreference(ravkHomePath(core), 'locale'));
}

/**
 * Sets the language of everything that the platform shows. Call before the browser starts, and when
 * the user has chosen another language.
 */
export function configureApplicationLocale(
  core: OnPlatform,
  locale: Language = harnessLocale(core),
): void {
  core.platform.application.setLanguage(locale === 'zh' ? 'zh-CN' : 'en-US');
}

export function harnessThemePreference(core: OnPlatform): ThemePreference {
  return resolveHarnessThemePreference(readHarnessPreference(ravkHomePath(core), 'ui-theme'));
}
