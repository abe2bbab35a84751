import type { Language } from '../common/language.ts';
import {
  readHarnessPreference,
  resolveHarnessLocale,
  resolveHarnessThemePreference,
  type ThemePreference,
} from '../harness/index.ts';
import type { Ground } from './ground.ts';
import { ravkHomePath } from './paths.ts';

type OnPlatform = Pick<Ground, 'platform'>;

/** Read anew at each call: the person chooses the language in the harness's pages. */
export function harnessLocale(ground: OnPlatform): Language {
  return resolveHarnessLocale(readHarnessPreference(ravkHomePath(ground), 'locale'));
}

/** Forms, dates and web sites speak it too. Comes before the browser's start. */
export function configureApplicationLocale(ground: OnPlatform): void {
  ground.platform.application.setLanguage(harnessLocale(ground) === 'zh' ? 'zh-CN' : 'en-US');
}

export function harnessThemePreference(ground: OnPlatform): ThemePreference {
  return resolveHarnessThemePreference(readHarnessPreference(ravkHomePath(ground), 'ui-theme'));
}
