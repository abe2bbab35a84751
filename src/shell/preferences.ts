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

/** Read anew at each call: the person chooses the language in the harness's pages. */
export function harnessLocale(core: OnPlatform): Language {
  return resolveHarnessLocale(readHarnessPreference(ravkHomePath(core), 'locale'));
}

/** Forms, dates and web sites speak it too. Comes before the browser's start. */
export function configureApplicationLocale(core: OnPlatform): void {
  core.platform.application.setLanguage(harnessLocale(core) === 'zh' ? 'zh-CN' : 'en-US');
}

export function harnessThemePreference(core: OnPlatform): ThemePreference {
  return resolveHarnessThemePreference(readHarnessPreference(ravkHomePath(core), 'ui-theme'));
}
