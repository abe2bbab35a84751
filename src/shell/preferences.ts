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
 * Sets the browser's language, which forms, dates and websites use. Call before the browser starts.
 */
export function configureApplicationLocale(core: OnPlatform): void {
  core.platform.application.setLanguage(harnessLocale(core) === 'zh' ? 'zh-CN' : 'en-US');
}

export function harnessThemePreference(core: OnPlatform): ThemePreference {
  return resolveHarnessThemePreference(readHarnessPreference(ravkHomePath(core), 'ui-theme'));
}
